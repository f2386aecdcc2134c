import { Capacitor, registerPlugin } from '@capacitor/core'

const push = registerPlugin<{ setAuth(options: { enable: boolean }): Promise<void> }>('Push')

/** Lets the phone's push service collect and deliver, or not; a build without one has nothing to switch. */
export async function setPushAuthorisation(enabled: boolean): Promise<void> {
  if (Capacitor.isPluginAvailable('Push')) await push.setAuth({ enable: enabled })
}
