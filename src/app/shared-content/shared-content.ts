import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { readNamedFile } from '@/platform/open-file'
import { onSharedContent, type SharedContent } from '@/platform/shared-content'
import { showErrorToast, showFailure } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { whenSignedIn } from '@/account/sign-in/when-signed-in'

/** Opens what other apps hand over, and lets the user choose what becomes of it. */
export function startSharedContent() {
  onSharedContent((content) => void openSharedContent(content)).catch(debugLog)
}

async function openSharedContent({ paths, text, missing = 0 }: SharedContent) {
  debugLog(`Shared: ${paths.join(',')}`)
  if (!paths.length && !text && !missing) return
  await whenSignedIn()
  if (missing) showErrorToast(translateKey('shared.files_missing', missing))
  if (!paths.length && !text) return
  try {
    // A tap that leads elsewhere meanwhile must not drop what nobody hands over again.
    await pages.loadPage('/shared', undefined)
    const files = await Promise.all(paths.map((path) => readNamedFile('storage', path)))
    await pages.push('/shared', { files, text })
  } catch (error) {
    showFailure(error)
  }
}
