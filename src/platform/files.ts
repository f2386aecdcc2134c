import { Capacitor } from '@capacitor/core'
import { Directory, Filesystem } from '@capacitor/filesystem'
import { isNative, platformName } from './runtime'
import { fromBase64, toBase64 } from './streams/base64'

/** "storage" keeps downloads, "documents" what the app writes itself; the system may empty "temporary". */
export type Folder = 'storage' | 'documents' | 'temporary'

interface FileEntry {
  name: string
  kind: 'file' | 'folder'
  size: number
  modified: Date
}

/** What goes over the bridge to the phone at once; larger files are written in pieces. */
const PIECE = 1 << 20

/** There is no room left for what was to be written. */
export class StorageFullError extends Error {
  override name = 'StorageFullError'
}

/** How a phone's system says so, whatever the user's language. */
const fullDevice = /no space left/i

/** Writing runs in order, so that lines stay whole and two writers can make the same folder. */
let lastWrite: Promise<unknown> = Promise.resolve()

/** The app's own files. A path never leaves its folder, whatever names it is made of. */
export const files = {
  async read(folder: Folder, path: string): Promise<Blob> {
    if (isNative) return fetchFile(await files.address(folder, path))
    const { data } = await Filesystem.readFile(placeOf(folder, path))
    return data instanceof Blob ? data : new Blob([fromBase64(data)])
  },

  /** Makes missing folders. The file is there whole or not at all. */
  write(folder: Folder, path: string, content: Blob | string): Promise<void> {
    const blob = new Blob([content])
    return inOrder(async () => {
      const place = placeOf(folder, path)
      if (!isNative) return writeInBrowser(folder, path, blob)
      const unfinished = { ...place, path: `${place.path}.part` }
      try {
        const start = await base64Of(blob.slice(0, PIECE))
        await Filesystem.writeFile({ ...unfinished, data: start, recursive: true })
        for (let at = PIECE; at < blob.size; at += PIECE) {
          const data = await base64Of(blob.slice(at, at + PIECE))
          await Filesystem.appendFile({ ...unfinished, data })
        }
      } catch (error) {
        // On a full device it would take the room from whatever is written next.
        await Filesystem.deleteFile(unfinished).catch(() => undefined)
        throw fullDevice.test(String(error)) ? new StorageFullError() : error
      }
      await removeAt(folder, path)
      const { directory, path: to } = place
      await Filesystem.rename({ from: unfinished.path, to, directory })
    })
  },

  append(folder: Folder, path: string, content: string | Uint8Array<ArrayBuffer>): Promise<void> {
    const blob = new Blob([content])
    return inOrder(async () => {
      const place = placeOf(folder, path)
      if (isNative) {
        const options = { ...place, data: await base64Of(blob), recursive: true }
        await Filesystem.appendFile(options)
        return
      }
      const before = (await files.exists(folder, path)) ? [await files.read(folder, path)] : []
      await writeInBrowser(folder, path, new Blob([...before, blob]))
    })
  },

  async exists(folder: Folder, path: string): Promise<boolean> {
    return (await files.find(folder, path)) !== undefined
  },

  async find(folder: Folder, path: string): Promise<FileEntry | undefined> {
    const place = placeOf(folder, path)
    const found = await Filesystem.stat(place).catch(() => undefined)
    return found && entryOf({ ...found, name: place.path.slice(place.path.lastIndexOf('/') + 1) })
  },

  /** Removes a file, or a folder with its content. */
  remove(folder: Folder, path: string): Promise<void> {
    return inOrder(() => removeAt(folder, path))
  },

  /** What lies directly in a folder; a missing one is empty. */
  async list(folder: Folder, path: string): Promise<FileEntry[]> {
    const place = placeOf(folder, path)
    if (place.path && !(await files.exists(folder, path))) return []
    return (await Filesystem.readdir(place)).files.map(entryOf)
  },

  /** Where a page's own elements find the file: <img>, <video>. */
  async address(folder: Folder, path: string): Promise<string> {
    if (!isNative) return URL.createObjectURL(await files.read(folder, path))
    return Capacitor.convertFileSrc(await files.systemPath(folder, path))
  },

  /** The "file:" address by which other apps of the phone find the file. */
  async systemPath(folder: Folder, path: string): Promise<string> {
    return (await Filesystem.getUri(placeOf(folder, path))).uri
  },
}

const directories = {
  // On Android the folder of the documents, too: no other app reaches it.
  storage: platformName === 'ios' ? Directory.LibraryNoCloud : Directory.Library,
  documents: Directory.Data,
  temporary: Directory.Temporary,
}

function placeOf(folder: Folder, path: string) {
  return { directory: directories[folder], path: safePath(path) }
}

/** Names come from the server: what a file system refuses or follows upwards is replaced. */
function safePath(path: string) {
  return path
    .split('/')
    .filter(Boolean)
    .map((name) => shorten(name.replace(/[\\:*?"<>|\p{Cc}]/gu, '_').replace(/^\.+$/, '_')))
    .join('/')
}

/** Phones take names of 255 bytes, which a Chinese one soon exceeds. Its end tells what kind of file it is. */
function shorten(name: string) {
  if (new TextEncoder().encode(name).length <= 240) return name
  const characters = [...name]
  return [...characters.slice(0, 30), ...characters.slice(-30)].join('')
}

function entryOf(info: { name: string; type: string; size: number; mtime: number }): FileEntry {
  const kind = info.type === 'directory' ? 'folder' : 'file'
  return { name: info.name, kind, size: info.size, modified: new Date(info.mtime) }
}

/** The plugin answers before the browser has stored anything: one that is full then still has what was there before. */
async function writeInBrowser(folder: Folder, path: string, data: Blob) {
  const start = new Date()
  await Filesystem.writeFile({ ...placeOf(folder, path), data, recursive: true })
  const written = await files.find(folder, path)
  if (written?.size !== data.size || written.modified < start) throw new StorageFullError()
}

async function removeAt(folder: Folder, path: string) {
  const found = await files.find(folder, path)
  const place = placeOf(folder, path)
  if (found?.kind === 'folder') await Filesystem.rmdir({ ...place, recursive: true })
  if (found?.kind === 'file') await Filesystem.deleteFile(place)
}

/** The phone's own side serves the file to the page as it is, however large; over the bridge it would be one long text. */
async function fetchFile(address: string) {
  const answer = await fetch(address, { cache: 'no-store' })
  // An iPhone gives films no status at all.
  if (answer.status >= 400) throw new Error(`${answer.status} ${address}`)
  return answer.blob()
}

async function base64Of(blob: Blob) {
  return toBase64(new Uint8Array(await blob.arrayBuffer()))
}

function inOrder(write: () => Promise<void>) {
  const result = lastWrite.then(write)
  lastWrite = result.catch(() => undefined)
  return result
}
