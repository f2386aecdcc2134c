import { logMessage } from '@/core/log'
import { translateKey } from '@/core/translations'
import type { OutgoingFile } from '../mime/write-mail'
import { fetchServerFile, isOnServer } from './server-files'

type InlinePicture = OutgoingFile & { contentId: string }

/**
 * Makes the pictures of a body part of the mail: those from this device and those on the company's server, which
 * nobody else can reach. Pictures elsewhere stay where they are.
 */
export async function collectInlinePictures(html: string) {
  const pictures = new Map<string, Promise<InlinePicture | undefined>>()
  for (const { groups } of html.matchAll(pictureTag)) {
    const address = groups?.address
    if (address && !pictures.has(address) && isCarriedAlong(address)) {
      pictures.set(address, fetchPicture(address, pictures.size + 1))
    }
  }
  const found = new Map<string, InlinePicture>()
  for (const [address, picture] of pictures) {
    const fetched = await picture
    if (fetched) found.set(address, fetched)
  }
  return {
    html: html.replace(pictureTag, (tag, address: string) => {
      const picture = found.get(address)
      return picture ? tag.replace(`src="${address}"`, `src="cid:${picture.contentId}"`) : tag
    }),
    pictures: [...found.values()],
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

async function fetchPicture(address: string, number: number): Promise<InlinePicture | undefined> {
  const url = address.replaceAll('&amp;', '&')
  let reason: string | undefined
  try {
    const content = isFromDevice(url) ? await (await fetch(url)).blob() : await fetchServerFile(url)
    // A quoted mail may name a page of the server as its picture, to get it with the answer.
    if (content && !/^text\/|json/.test(content.type))
      return { content, name: nameOf(url, content, number), contentId: newContentId() }
  } catch (error) {
    reason = `${error}`
  }
  await logMessage(`${translateKey('public.image_download_failed')}：${url.slice(0, 200)}`, reason)
  return undefined
}

function nameOf(url: string, { type }: Blob, number: number) {
  if (isFromDevice(url)) return `${number}.${/^image\/(\w+)/.exec(type)?.[1] ?? 'png'}`
  const name = url.slice(url.lastIndexOf('/') + 1)
  return name.slice(name.indexOf('=') + 1)
}

function newContentId() {
  const part = (range: number) => Math.floor(Math.random() * range) + range + 1
  return `zarn.${part(9999)}@${part(999_999)}.${part(9999)}`
}
