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
    if (!(await shareInBrowser(shared))) shared.files.forEach(downloadFile)
  } catch (error) {
    const { name, message } = Object(error) as { name?: unknown; message?: unknown }
    if (name !== 'AbortError' && message !== 'Share canceled') throw error
  }
}

/** Answers false where the browser can't, or won't any more: it only shares shortly after a tap. */
async function shareInBrowser(shared: ShareData) {
  if (!navigator.canShare?.(shared)) return false
  try {
    await navigator.share(shared)
  } catch (error) {
    if (!(error instanceof DOMException && error.name === 'NotAllowedError')) throw error
    return false
  }
  return true
}
