import { logMessage } from '@/core/log'
import { RequestError } from '@/core/requests'
import { translateKey, withCaption } from '@/core/translations'
import { fileTypeOf } from '@/platform/file-types'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { OutgoingFile } from '../mime/write-mail'
import { fetchServerFile, isOnServer } from '../record/server-files'

interface BodyPicture {
  contentId: string
  name: string
  /** Undefined: it isn't there, or `isUnreachable` now and another try may bring it. */
  content: Blob | undefined
  isUnreachable: boolean
}

interface PictureOptions {
  signal?: AbortSignal | undefined
  /** The mail stays here: what doesn't come keeps its address. */
  isDraft?: boolean
}

/**
 * Makes the pictures of a body part of the mail: those from this device and those on the company's server, which nobody
 * else can reach, nor needs to know. Pictures elsewhere stay where they are. `unreachable` names those without which the
 * mail may leave only if the user agrees.
 */
export async function collectInlinePictures(
  html: string,
  { signal, isDraft = false }: PictureOptions = {},
) {
  const tags = new Map([...html.matchAll(pictureTag)].map(([tag, address = '']) => [address, tag]))
  const finding = [...tags].map(async ([address, tag], index) => {
    if (!isCarriedAlong(address)) return []
    const caption = /\salt="([^"]+)"/i.exec(tag)?.[1] ?? `#${index + 1}`
    return [{ address, caption, ...(await findPicture(address, index + 1, signal)) }]
  })
  const pictures = (await Promise.all(finding)).flat()
  const contentIds = new Map(
    pictures
      .filter(({ content }) => content || !isDraft)
      .map(({ address, contentId }) => [address, contentId]),
  )
  return {
    html: html.replace(pictureTag, (tag, address: string) => {
      const contentId = contentIds.get(address)
      return contentId ? tag.replace(`src="${address}"`, `src="cid:${contentId}"`) : tag
    }),
    pictures: pictures.flatMap(({ contentId, name, content }): OutgoingFile[] =>
      content ? [{ contentId, name, content }] : [],
    ),
    unreachable: isDraft
      ? []
      : pictures.filter(({ isUnreachable }) => isUnreachable).map(({ caption }) => caption),
  }
}

/** Ends the work if the user won't go on without these pictures. */
export async function agreeToLack(names: readonly string[]) {
  if (!names.length) return
  const question = translateKey('mail.go_on_without_pictures', names.join(', '))
  const answer = await askMeanwhile(() => showConfirmDialog(question))
  // It was his own decision, so there is nothing to tell him.
  if (answer !== 'yes') throw new RequestError('')
}

/** Whether a body names pictures that can only be seen within the company. */
export const namesOwnPictures = (html: string) =>
  [...html.matchAll(pictureTag)].some(([, address = '']) => isOnServer(address))

/** Texts of other attributes may hold anything. */
const pictureTag = /<img(?:[^>"]|"[^"]*")*?\ssrc="([^"]+)"(?:[^>"]|"[^"]*")*/gi

function isCarriedAlong(address: string) {
  return isFromDevice(address) || isOnServer(address)
}

function isFromDevice(address: string) {
  return /^(blob|data):/i.test(address)
}

async function findPicture(
  address: string,
  number: number,
  signal?: AbortSignal,
): Promise<BodyPicture> {
  const url = address.replaceAll('&amp;', '&')
  const picture = { contentId: newContentId(), name: '', isUnreachable: false }
  let reason: string | undefined
  try {
    const content = isFromDevice(url)
      ? await (await fetch(url)).blob()
      : await fetchServerFile(url, signal)
    // A quoted mail may name a page of the server as its picture, to get it with the answer.
    if (content && !/^text\/|json/.test(content.type))
      return { ...picture, content, name: await nameOf(url, content, number) }
  } catch (error) {
    picture.isUnreachable = error instanceof RequestError
    reason = `${error}`
  }
  signal?.throwIfAborted()
  const failure = isFromDevice(url) ? 'public.image_not_exist' : 'public.image_download_failed'
  await logMessage(withCaption(failure, url.slice(0, 200)), reason)
  return { ...picture, content: undefined }
}

/** Many addresses of the server tell no kind, without which mail programs show a nameless file instead of the picture. */
async function nameOf(url: string, content: Blob, number: number) {
  const address = url.slice(url.lastIndexOf('/') + 1)
  const name = isFromDevice(url) ? `${number}` : address.slice(address.indexOf('=') + 1)
  return fileTypeOf(name) ? name : `${name}.${await kindOf(content)}`
}

const beginnings = {
  png: '\u0089PNG',
  jpg: '\u00FF\u00D8',
  gif: 'GIF8',
  webp: 'RIFF',
  bmp: 'BM',
  svg: '<',
}

async function kindOf(content: Blob) {
  const named = /^image\/(\w+)/.exec(content.type)?.[1]
  if (named) return named
  const head = String.fromCharCode(...new Uint8Array(await content.slice(0, 4).arrayBuffer()))
  return Object.entries(beginnings).find(([, start]) => head.startsWith(start))?.[0] ?? 'png'
}

function newContentId() {
  const part = (start: number, range: number) => start + Math.floor(Math.random() * range)
  return `zarn.${part(1000, 9999)}@${part(1_000_000, 999_999)}.${part(1000, 9999)}`
}
