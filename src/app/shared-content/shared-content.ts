import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { readNamedFile } from '@/platform/open-file'
import { onSharedContent, type SharedContent } from '@/platform/shared-content'
import { showErrorToast } from '@/ui/overlay'
import { whenIdle } from '@/ui/overlay/when-idle'
import { pages } from '@/ui/page-stack/pages'
import { whenSignedIn } from '@/account/sign-in/when-signed-in'

/** Opens what other apps hand over, and lets the user choose what becomes of it. */
export function startSharedContent() {
  onSharedContent((content) => void openSharedContent(content)).catch(debugLog)
}

async function openSharedContent({ paths, text, missing = 0 }: SharedContent) {
  debugLog(`Shared: ${paths.join(',')}`)
  // The phone keeps them only until the next ones come.
  const reading = paths.map((path) => readNamedFile('storage', path).catch(debugLog))
  const files = (await Promise.all(reading)).filter((file) => file !== undefined)
  const lost = missing + paths.length - files.length
  if (!files.length && !text && !lost) return
  await whenIdle()
  await whenSignedIn()
  if (lost) showErrorToast(translateKey('shared.files_missing', lost))
  if (!files.length && !text) return
  // A tap that leads elsewhere meanwhile must not drop what nobody hands over again.
  await pages.loadPage('/shared', undefined)
  await pages.push('/shared', { files, text })
}
