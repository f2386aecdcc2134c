import { logMessage } from '@/core/log'
import { RequestError } from '@/core/requests'
import { withCaption } from '@/core/translations'
import { fileTypeOf } from '@/platform/file-types'
import type { OutgoingFile } from '../mime/write-mail'
import { fetchServerFile, isOnServer } from '../record/server-files'

type InlinePicture = OutgoingFile & { contentId: string }

/**
 * Makes the pictures of a body part of the mail: those from this device and those on the company's server, which
 * nobody else can reach. Pictures elsewhere stay where they are.
 */
export async function collectInlinePictures(html: string, signal?: AbortSignal) {
  const pictures = new Map<string, Promise<InlinePicture | undefined>>()
  for (const { groups } of html.matchAll(pictureTag)) {
    const address = groups?.address
    if (address && !pictures.has(address) && isCarriedAlong(address)) {
      pictures.set(address, fetchPicture(address, pictures.size + 1, signal))
    }
  }
  const fetched = [...pictures].map(async ([address, picture]) => [address, await picture] as const)
  const found = new Map(await Promise.all(fetched))
  return {
    html: html.replace(pictureTag, (tag, address: string) => {
      const picture = found.get(address)
      return picture ? tag.replace(`src="${address}"`, `src="cid:${picture.contentId}"`) : tag
    }),
    pictures: [...found.values()].filter((picture) => picture !== undefined),
  }
}

/** Texts of other attributes may hold anything. */
const pictureTag = /<img(?:[^>"]|"[^"]*")*?\ssrc="(?<address>[^"]+)"/gi

function isCarriedAlong(address: string) {
  return isFromDevice(address) || isOnServer(address)
}

function isFromDevice(address: string) {
  return /^(blob|data):/i.test(address)
}

async function fetchPicture(
  address: string,
  number: number,
  signal?: AbortSignal,
): Promise<InlinePicture | undefined> {
  const url = address.replaceAll('&amp;', '&')
  let reason: string | undefined
  try {
    const content = isFromDevice(url)
      ? await (await fetch(url)).blob()
      : await fetchServerFile(url, signal)
    // A quoted mail may name a page of the server as its picture, to get it with the answer.
    if (content && !/^text\/|json/.test(content.type))
      return { content, name: await nameOf(url, content, number), contentId: newContentId() }
  } catch (error) {
    // The next try may bring it. Without it the writer sees the picture, and nobody else does.
    if (error instanceof RequestError) throw error
    reason = `${error}`
  }
  const failure = isFromDevice(url) ? 'public.image_not_exist' : 'public.image_download_failed'
  await logMessage(withCaption(failure, url.slice(0, 200)), reason)
  return undefined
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
