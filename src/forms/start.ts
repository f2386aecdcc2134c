import { signInSteps } from '@/core/session'

/** Has every sign-in load what forms are made of. The code for it comes when it is first needed. */
export function startForms() {
  signInSteps.push(async (session) => (await import('./sign-in')).loadDefinitions(session))
}
