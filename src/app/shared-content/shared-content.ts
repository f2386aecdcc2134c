import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { translateKey } from '@/core/translations'
import { closeBrowserView } from '@/platform/links'
import { readNamedFile } from '@/platform/open-file'
import { onSharedContent, type SharedContent } from '@/platform/shared-content'
import { showErrorToast } from '@/ui/overlay'
import { whenIdle } from '@/ui/overlay/when-idle'
import { pages } from '@/ui/page-stack/pages'
import { whenSignedIn } from '@/account/sign-in/when-signed-in'

let lastTurn = Promise.resolve()

/** Opens what other apps hand over, and lets the user choose what becomes of it. */
export function startSharedContent() {
  onSharedContent((content) => void openSharedContent(content)).catch(debugLog)
}

async function openSharedContent({ files: shared, text, missing = 0 }: SharedContent) {
  debugLog(`Shared:${shared.map(({ path }) => path).join(',')}`)
  void closeBrowserView()
  // The phone keeps them only until the next ones come.
  const reading = shared.map(({ path, name }) =>
    readNamedFile('storage', path, name).catch(debugLog),
  )
  const files = (await Promise.all(reading)).filter((file) => file !== undefined)
  const lost = missing + shared.length - files.length
  if (!files.length && !text && !lost) return
  await (lastTurn = lastTurn.then(awaitTurn))
  if (lost) showErrorToast(translateKey('shared.files_missing', lost))
  if (files.length || text) await pages.push('/shared', { files, text })
}

/** Of two pages that open in the same moment the user would see only one, and nobody hands over anything again. */
async function awaitTurn() {
  await whenIdle()
  await whenSignedIn()
  // A tap that leads elsewhere while the page is loading would drop it, too.
  await pages.loadPage('/shared', undefined).catch(debugLog)
  await pause()
}
