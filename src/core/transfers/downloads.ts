import { currentSession } from '@/core/session'
import { debugLog } from '@/core/log'
import { findRefusal, toRequestError, withoutSecrets } from '@/core/requests'
import { fileTypeOf } from '@/platform/file-types'
import { files, type Folder } from '@/platform/files'
import { sendHttp, type HttpRequest, type HttpResponse } from '@/platform/http'
import { openFile, type FileOpenResult } from '@/platform/open-file'
import { asPathPart } from './file-names'
import { reasonWithFile } from './picked-files'

export type { FileOpenResult }

interface DownloadOptions {
  signal?: AbortSignal
  /** In bytes, where it is told. */
  size?: number | undefined
  /** `total` is -1 when the server doesn't tell. */
  onProgress?(received: number, total: number): void
}

const PICKED = 'picked'
let oldPicksRemoved: Promise<void> | undefined

/**
 * The path in the storage folder of a file downloaded before, if it is there, no older than the file on the server and,
 * where that is known, of the same size.
 */
export async function findDownloadedFile(
  name: string,
  { changedAt, size }: { changedAt?: Date; size?: number } = {},
): Promise<string | undefined> {
  const path = `download/${name}`
  const found = await files.find('storage', path)
  if (found?.kind !== 'file' || (changedAt && found.modified < changedAt)) return undefined
  return size && found.size !== size ? undefined : path
}

/**
 * Downloads a file of the current server, or of any full address, to a path in the storage folder. Answers whether the
 * server had it.
 */
export async function downloadServerFile(
  address: string,
  path: string,
  { signal, size, onProgress }: DownloadOptions = {},
): Promise<boolean> {
  const pieces: Uint8Array<ArrayBuffer>[] = []
  const response = await requestFile(currentSession().resolveServerUrl(address), {
    signal,
    onReceiveProgress: onProgress,
    onChunk: (piece) => void pieces.push(piece),
  }).catch((error: unknown) => {
    throw toRequestError(error)
  })
  if (response.status !== 200) {
    debugLog(`download: ${response.status} ${withoutSecrets(response.text())}`)
    return false
  }
  const file = new Blob(pieces, { type: response.headers.get('content-type') ?? '' })
  if (!isWhole(file, path, size)) {
    debugLog(`download: ${file.size} bytes of ${file.type} in place of ${path}`)
    return false
  }
  const refused = file.size === size ? undefined : await findRefusal(file)
  if (refused) {
    debugLog('download: ', refused)
    return false
  }
  signal?.throwIfAborted()
  await files.write('storage', path, file)
  return true
}

/**
 * Whether a download brought the file that was asked for. The address may have led to somebody's login page, and where no
 * length is told, an answer that broke off looks like any other. A somewhat smaller size says nothing: some servers tell
 * the one that an attachment had on its way, encoded.
 */
export function isWhole(file: Blob, name: string, size?: number | null): boolean {
  if (file.size === size) return true
  const isPage = /text\/html/i.test(file.type) && !/\.html?$/i.test(name)
  // Encoded, a file grows by a third, but a text may become three times as large.
  const isBinary = /^(?:application|audio|image|video)/.test(fileTypeOf(name) ?? '')
  return !isPage && file.size >= (size ?? 0) * (isBinary ? 0.66 : 0.3)
}

/** Goes after a file that has moved. It tells nobody the session's token: the address may lead anywhere. */
export async function requestFile(
  url: string,
  options: Omit<HttpRequest, 'method' | 'url'>,
  moves = 5,
): Promise<HttpResponse> {
  const response = await sendHttp({ method: 'GET', url, reads: true, ...options })
  const target = response.headers.get('location')
  if (response.status < 300 || response.status > 399 || !target || !moves) return response
  return requestFile(new URL(target, url).href, options, moves - 1)
}

export function openFileWithSystem(
  path: string,
  folder: Folder = 'storage',
): Promise<FileOpenResult> {
  debugLog(`openFile: ${path}`)
  return openFile(folder, path)
}

/** Puts a file that the user picked where other apps can open it; answers its path in the temporary folder. */
export async function stagePickedFile(file: File): Promise<string> {
  oldPicksRemoved ??= files.remove('temporary', PICKED).catch(debugLog)
  await oldPicksRemoved
  const path = `${PICKED}/${crypto.randomUUID()}/${asPathPart(file.name)}`
  await files.write('temporary', path, file).catch(async (error: unknown) => {
    throw await reasonWithFile(file, error)
  })
  return path
}
