/*
 * Offers shortcuts on the app's icon and runs the one that was tapped. A watcher hands the
 * platform the list without its functions, and a tap comes back as an id. runQuickAction looks
 * this id up in a list built anew, so the rights at the moment of the tap decide, not those at the
 * time the shortcut was set.
 */
import { watchEffect } from 'vue'
import { signInHolder } from '@/account/sign-in'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { openHomeScanner } from '@/home/scanner/home-scanner'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { onAppShortcut, setAppShortcuts, type AppShortcut } from '@/platform/app-shortcuts'
import { whenIdle } from '@/ui/overlay/when-idle'
import { pages } from '@/ui/page-stack/pages'
import { whenSignedIn } from '@/account/sign-in/when-signed-in'

interface QuickAction extends AppShortcut {
  action: () => unknown
}

/**
 * Without a permitted handler the chain gives undefined, which the comparison turns into false.
 * The share targets ask this, too.
 */
export const mayWriteMail = () => getPermittedModuleHandler(moduleIds.mail)?.canAdd === true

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
    // Without a permitted handler for the agenda the tap does nothing.
    action: () => getPermittedModuleHandler(moduleIds.agenda)?.add(),
  }
  return [scan, ...(mayWriteMail() ? [write] : []), plan]
}

/** They are there as long as somebody is signed in, in his language. */
export function startQuickActions() {
  // Signing out runs this again with an empty list, which takes the shortcuts away.
  watchEffect(() => {
    const offered = signInHolder.state === 'SignedIn' ? listQuickActions() : []
    const shortcuts = offered.map(({ action: _action, ...shortcut }) => shortcut)
    setAppShortcuts(shortcuts).catch(debugLog)
  })
  onAppShortcut((id) => void runQuickAction(id)).catch(debugLog)
}

async function runQuickAction(id: string) {
  await whenIdle()
  await whenSignedIn()
  // Has to come after the sign-in, since the list depends on the user's rights. An id that is no
  // longer in it ends in nothing.
  await listQuickActions()
    .find((action) => action.id === id)
    ?.action()
}
