import { currentSession } from '@/core/session'
import { debugLog } from '@/core/log'
import { findRefusal, RequestError } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { fileTypeOf } from '@/platform/file-types'
import { files } from '@/platform/files'
import { compressPicture } from '@/platform/pictures'
import { downloadServerFile, findDownloadedFile } from './downloads'
import { asPathPart, formatFileSize, getFileExtension, shortFileName } from './file-names'

const COMPRESSED_TYPES = ['.bmp', '.jpg', '.jpeg', '.png']
const COMPRESSED_FROM = 2 * 1024 * 1024

/** How the common kinds of pictures begin, with the extension of their files. */
const SIGNATURES: [start: string, extension: string][] = [
  ['\x89PNG', 'png'],
  ['\xff\xd8\xff', 'jpg'],
  ['GIF8', 'gif'],
  ['BM', 'bmp'],
  ['RIFF', 'webp'],
  ['<svg', 'svg'],
  ['<?xm', 'svg'],
]

/** What a picture viewer shows: bytes in memory, or a file of the server with the name that users see. */
export type ShownPicture = { bytes: Uint8Array<ArrayBuffer> } | { address: string; name?: string }

/** Makes big photos smaller before they are sent, the bigger the more; every other file stays as it is. */
export async function compressImageForUpload(file: File): Promise<File> {
  const extension = getFileExtension(file.name).toLowerCase()
  if (!COMPRESSED_TYPES.includes(extension) || file.size < COMPRESSED_FROM) return file

  const steps = Math.ceil(file.size / COMPRESSED_FROM) - 1
  const quality = Math.max(75, 100 - 5 * steps)
  const options = { quality, minWidth: 1920, minHeight: 1080 }
  const content = await compressPicture(file, options).catch(debugLog)
  // The device can't read it, or has no room for it. The server may.
  if (!content) return file
  debugLog(`压缩前：${formatFileSize(file.size)}`)
  debugLog(`压缩后：${formatFileSize(content.size)}`)
  return new File([content], file.name, { type: content.type })
}

/**
 * A picture that everybody can see: many phones save photos in a format that few programs know. Fails where this device
 * doesn't know it, either.
 */
export async function toCommonPicture(file: File): Promise<File> {
  const start = new Uint8Array(await file.slice(0, 4).arrayBuffer())
  if (formatOf(start) || fileTypeOf(file.name) === 'image/svg+xml') return file
  const size = { minWidth: Infinity, minHeight: Infinity }
  const content = await compressPicture(file, { quality: 90, ...size }).catch((error: unknown) => {
    debugLog(error)
    throw new Error(translateKey('common.picture_unreadable'))
  })
  return new File([content], `${file.name.replace(/\.\w+$/, '')}.jpg`, { type: content.type })
}

/** Where a page's own elements find a picture from memory. They see what most kinds are, but not that one is a drawing. */
export function addressOfPicture(bytes: Uint8Array): string {
  const type = fileTypeOf(formatOf(bytes) ?? '') ?? ''
  return URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type }))
}

/** The picture of a field; undefined when the server has none. */
export function loadFieldImageBytes(key: string) {
  return loadPicture('/file/field-image', { image_str: key })
}

/** The picture of a brand; undefined when the server has none. */
export function loadBrandImageBytes(id: string) {
  return loadPicture('/file/brand-image', { id })
}

/**
 * The path of a picture's copy in the storage folder, for other apps. One of the server is downloaded once; there is no
 * copy when the server has none.
 */
export async function getPictureCopy(
  picture: ShownPicture,
  { signal }: { signal?: AbortSignal } = {},
): Promise<string | undefined> {
  return 'bytes' in picture ? keepBytes(picture.bytes) : keepCopy(picture, signal)
}

async function keepBytes(bytes: Uint8Array<ArrayBuffer>) {
  const path = `download/images/${Date.now()}.${formatOf(bytes) ?? 'jpg'}`
  await files.write('storage', path, new Blob([bytes]))
  return path
}

/** The extension of a common kind of pictures. */
function formatOf(bytes: Uint8Array) {
  const start = String.fromCharCode(...bytes.subarray(0, 4))
  return SIGNATURES.find(([signature]) => start.startsWith(signature))?.[1]
}

async function keepCopy(
  { address, name }: { address: string; name?: string },
  signal?: AbortSignal,
) {
  const url = currentSession().resolveServerUrl(address)
  // Many pictures have the same name.
  const path = `images/${await fingerprint(url)}/${asPathPart(name || shortFileName(url))}`
  const found = await findDownloadedFile(path)
  if (found) return found
  const done = await downloadServerFile(url, `download/${path}`, { signal })
  return done ? `download/${path}` : undefined
}

async function fingerprint(text: string) {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return [...new Uint8Array(digest, 0, 8)]
    .map((byte) => byte.toString(16).padStart(2, '0'))
    .join('')
}

async function loadPicture(path: string, query: Record<string, string>) {
  if (!Object.values(query).every(Boolean)) return undefined
  try {
    const { status, body } = await currentSession().downloadBytes(path, query)
    return status === 200 && !(await findRefusal(new Blob([body]))) ? body : undefined
  } catch (error) {
    if (error instanceof RequestError && error.status) return undefined
    throw error
  }
}
