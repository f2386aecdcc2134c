import type { UserSession } from '@/core/session'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import { signInHolder } from './sign-in-holder'
// Without it nobody could save any more: it must not come only when it is needed.
import SignInAgainSheet from './SignInAgainSheet.vue'

let question: Promise<void> | undefined
/** The refused token with which the user goes on for now. */
let declined = ''

/**
 * Asks the signed-in user for his password over whatever he does; it then goes on where it was. What is refused together
 * shares one question, and whoever closes it is asked again only once he does something else.
 */
export async function askToSignInAgain(
  session: UserSession,
  { background }: { background: boolean },
) {
  if (signInHolder.state !== 'SignedIn' || (background && session.token === declined)) return
  await (question ??= ask(session))
}

async function ask(session: UserSession) {
  const { token } = session
  await askMeanwhile(() =>
    showBottomSheetPanel(SignInAgainSheet, { session }, { closeOnOutsideTap: false }),
  )
  const answered = question
  const forget = () => {
    if (question === answered) question = undefined
  }
  if (session.token !== token) return forget()
  declined = token
  for (const event of ['pointerdown', 'keydown']) {
    window.addEventListener(event, forget, { once: true })
  }
}
