import { isOwnPackage } from './app-updates'
import { fileTypeOf, packageType } from './file-types'
import { files, type Folder } from './files'
import { isNative, platformName } from './runtime'

export interface FileOpenResult {
  kind: 'done' | 'noAppToOpen' | 'fileNotFound' | 'permissionDenied' | 'foreignPackage' | 'error'
  message: string
}

/** Hands a file to the app that the phone has for it; a page offers it as a download. */
export async function openFile(folder: Folder, path: string): Promise<FileOpenResult> {
  if (!(await files.exists(folder, path))) return { kind: 'fileNotFound', message: path }
  try {
    // Android lets this app install packages, for its upgrades, and asks nobody whose they are.
    const isPackage = platformName === 'android' && fileTypeOf(path) === packageType
    if (isPackage && !(await isOwnPackage(folder, path))) {
      return { kind: 'foreignPackage', message: path }
    }
    if (isNative) await openWithOtherApp(folder, path)
    else downloadFile(await readNamedFile(folder, path))
    return { kind: 'done', message: 'done' }
  } catch (error) {
    const { code, message } = Object(error) as { code?: unknown; message?: unknown }
    const text = String(message ?? error)
    if (code === '8') return { kind: 'noAppToOpen', message: text }
    return { kind: /permission/i.test(text) ? 'permissionDenied' : 'error', message: text }
  }
}

async function openWithOtherApp(folder: Folder, path: string) {
  const { FileOpener } = await import('@capacitor-community/file-opener')
  const file = {
    filePath: await files.systemPath(folder, path),
    // Android finds no type for a name with Chinese characters.
    contentType: platformName === 'android' ? (fileTypeOf(path) ?? '*/*') : undefined,
  }
  await FileOpener.open(file).catch((error: unknown) => {
    if (platformName !== 'ios') throw error
    // An iPhone can't show every file by itself, but an app on it may.
    return FileOpener.open({ ...file, openWithDefault: false })
  })
}

/** A stored file with its name and type, as a browser wants it. */
export async function readNamedFile(
  folder: Folder,
  path: string,
  name = path.slice(path.lastIndexOf('/') + 1),
): Promise<File> {
  return new File([await files.read(folder, path)], name, { type: fileTypeOf(name) })
}

export function downloadFile(file: File) {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(file)
  link.download = file.name
  link.click()
  // The browser needs the address a moment longer.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
}
