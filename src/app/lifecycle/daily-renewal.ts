import { outbox } from '@/chat/conversation/outbox'
import { debugLog } from '@/core/log'
import { RENEWAL_TIMEOUT } from '@/core/requests'
import { currentSession, loadLoginProfile, type UserSession } from '@/core/session'
import { renewDefinitions } from '@/forms/sign-in'
import { onAppStateChange } from '@/platform/app-state'
import { canReload } from '@/platform/app-updates'
import { panels } from '@/ui/dialogs/panels'
import { unsentTexts } from '@/ui/dialogs/unsent-texts'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { untilAtRest } from '../ready-modules/ready-modules'

/**
 * The app can stay open for weeks, while the company changes rights, forms and choices. Once a day it takes up what is
 * new, when the user comes back and has nothing open.
 */
export function startDailyRenewal() {
  let renewing: Promise<void> | undefined
  onAppStateChange((state) => {
    if (state === 'paused') return
    renewing ??= renew(currentSession())
      // Without an answer all stays as it is until he comes back again.
      .catch(debugLog)
      .finally(() => (renewing = undefined))
  })
}

async function renew(session: UserSession) {
  if (isOfToday(session) || !isHomeAlone(session)) return
  // What has called him back, such as a notification, opens first.
  await untilAtRest(session)
  if (!isHomeAlone(session)) return
  await loadLoginProfile(session, { timeout: RENEWAL_TIMEOUT })
  const mayReload =
    !holdsUnsaved(session) && (await canReload()) && !(await isReceivingMails(session))
  if (!isHomeAlone(session)) return
  session.lastLogin = new Date()
  if (mayReload && !holdsUnsaved(session)) location.reload()
  else await renewDefinitions(session)
}

const isOfToday = ({ lastLogin }: UserSession) =>
  lastLogin?.toDateString() === new Date().toDateString()

/** The user is signed in, and neither uses nor awaits anything above the home page. */
function isHomeAlone(session: UserSession) {
  const isCovered = pages.open.length > 0 || panels.open.length > 0 || !!overlay.content
  return session.signedIn && !isCovered && !pages.isLoading && !overlay.isBusy
}

/** Whoever has something to lose with the page objects to its end. */
function holdsUnsaved(session: UserSession) {
  const isFree = window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  return !isFree || unsentTexts(session).size > 0 || outbox(session).holdsUnsent
}

/** It goes on while the user looks elsewhere. Cut off, it would bring the mail on its way twice, and no other. */
async function isReceivingMails(session: UserSession) {
  const { mailReceiving } = await import('@/mail/receive/mail-receiving')
  return mailReceiving(session).isReceiving
}
