import { files, type Folder } from './files'
import { downloadFile, readNamedFile } from './open-file'
import { isNative } from './runtime'

/** Offers a file to other apps and people; nothing happens when the user changes their mind. */
export async function shareFile(folder: Folder, path: string, text: string): Promise<void> {
  try {
    if (isNative) {
      const { Share } = await import('@capacitor/share')
      await Share.share({ text, files: [await files.systemPath(folder, path)] })
      return
    }
    const shared = { text, files: [await readNamedFile(folder, path)] }
    if (navigator.canShare?.(shared)) await navigator.share(shared)
    else shared.files.forEach(downloadFile)
  } catch (error) {
    const { name, message } = Object(error) as { name?: unknown; message?: unknown }
    if (name !== 'AbortError' && message !== 'Share canceled') throw error
  }
}
