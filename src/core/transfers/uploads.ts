import { currentSession } from '@/core/session'
import { parseDateTimeValue } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { withoutSecrets, readJsonMap, refusal } from '@/core/requests'
import { reasonWithFile } from './picked-files'

/** What the server tells of a file that it keeps. */
export interface UploadedFile {
  name: string
  guid: string
  /** In bytes. */
  size: number
  suffix: string
  date: Date | undefined
  /** Addresses on the server, unless they begin with "http". */
  url: string
  thumb_url: string
}

export interface UploadOptions {
  signal?: AbortSignal
  onProgress?: (sent: number, total: number) => void
}

/** Pictures of this kind are their own thumbnails. */
const PICTURE_KIND = 2

/** Sends a file; the kind tells the server what it belongs to. Answers nothing when the server doesn't say where it is. */
export async function uploadFile(file: File, kind: number, options?: UploadOptions) {
  const uploaded = await upload(file, kind, '', options)
  return uploaded?.url ? uploaded : undefined
}

/** Sends a file made in memory. */
export function uploadFileBytes(
  fileName: string,
  bytes: Uint8Array<ArrayBuffer>,
  kind: number,
  subId = '',
) {
  const pictureKind = /\.(bmp|jpe?g|png|gif)$/i.exec(fileName)?.[1]?.toLowerCase()
  const file = new File([bytes], fileName, { type: pictureKind && `image/${pictureKind}` })
  return upload(file, kind, subId && `?subId=${encodeURIComponent(subId)}`)
}

export function parseUploadedFile(map: JsonMap, kind: number): UploadedFile {
  const url = textOf(map.url)
  return {
    name: textOf(map.name),
    guid: textOf(map.guid),
    size: Number(map.size ?? 0),
    suffix: textOf(map.suffix),
    date: parseDateTimeValue(map.date),
    url,
    thumb_url: textOf(map.thumb_url) || (kind === PICTURE_KIND ? url : ''),
  }
}

/** Where the server keeps a file: it need not say so. */
export const addressOfFile = (kind: number, guid: string) =>
  guid && `/file/download/${kind}/${guid}`

async function upload(file: File, kind: number, query: string, options: UploadOptions = {}) {
  const response = await currentSession()
    .postMultipart(
      `/file/upload/${kind}${query}`,
      [{ name: 'upload', fileName: file.name, content: file }],
      { basePath: '', signal: options.signal, onSendProgress: options.onProgress },
    )
    .catch(async (error: unknown) => {
      throw await reasonWithFile(file, error)
    })
  debugLog(`upload: ${withoutSecrets(response.text())}`)
  if (response.status !== 200 || !response.body.length) return undefined
  const answer = readJsonMap(response)
  if (answer.err_code) throw refusal(textOf(answer.err_msg))
  const { name, size, suffix, url, ...told } = parseUploadedFile(answer, kind)
  // The server may leave out what the file itself tells.
  return {
    ...told,
    url: url || addressOfFile(kind, told.guid),
    name: name || file.name,
    size: size || file.size,
    suffix: suffix || (/\.[^.]+$/.exec(file.name)?.[0] ?? ''),
  }
}
