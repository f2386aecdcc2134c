import { watchEffect } from 'vue'
import { signInHolder } from '@/account/sign-in'
import { hasUserRight } from '@/bills/rights'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { openHomeScanner } from '@/home/scanner/home-scanner'
import { getPermittedModuleHandler, hasModuleRight } from '@/modules/registry/module-handlers'
import { onAppShortcut, setAppShortcuts, type AppShortcut } from '@/platform/app-shortcuts'
import { pages } from '@/ui/page-stack/pages'
import { whenSignedIn } from '../start/signed-in'

const AGENDA = 12
const MAIL = 200
const MAY_WRITE_MAIL = 40012

interface QuickAction extends AppShortcut {
  action: () => unknown
}

export const mayWriteMail = () =>
  hasUserRight(MAY_WRITE_MAIL) && hasModuleRight(currentSession(), MAIL)

/** What the user can begin with a long press on the app's icon. */
function listQuickActions(): QuickAction[] {
  const scan = {
    id: 'scan',
    title: translateKey('public.scan_it'),
    androidIcon: 'scan_barcode',
    iosIcon: 'Scan',
    action: openHomeScanner,
  }
  const write = {
    id: 'write_mail',
    title: translateKey('mail.write_an_email'),
    androidIcon: 'compose',
    iosIcon: 'Compose',
    action: () => pages.push('/mail/compose'),
  }
  const plan = {
    id: 'new_agenda',
    title: translateKey('agenda.new_schedule'),
    androidIcon: 'calendar_badge_plus',
    iosIcon: 'Calendar',
    action: () => getPermittedModuleHandler(AGENDA)?.add(),
  }
  return [scan, ...(mayWriteMail() ? [write] : []), plan]
}

/** They are there as long as somebody is signed in, in his language. */
export function startQuickActions() {
  watchEffect(() => {
    const offered = signInHolder.state === 'SignedIn' ? listQuickActions() : []
    const shortcuts = offered.map(({ action: _action, ...shortcut }) => shortcut)
    setAppShortcuts(shortcuts).catch(debugLog)
  })
  onAppShortcut((id) => void runQuickAction(id)).catch(debugLog)
}

async function runQuickAction(id: string) {
  await whenSignedIn()
  await listQuickActions()
    .find((action) => action.id === id)
    ?.action()
}
