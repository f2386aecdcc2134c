import { Capacitor, registerPlugin, type PluginListenerHandle } from '@capacitor/core'

export interface PushClient {
  setAuth(options: { enable: boolean }): Promise<void>
  /** Asks the user whether he wants to be disturbed; only iPhones do. */
  requestAuthority(options: { sound: boolean; alert: boolean; badge: boolean }): Promise<void>
  setUp(options: {
    appKey: string
    channel: string
    production: boolean
    debug: boolean
  }): Promise<void>
  getRegistrationId(): Promise<{ id?: string }>
  setTags(options: { tags: string[] }): Promise<void>
  deleteTags(options: { tags: string[] }): Promise<void>
  deleteAlias(): Promise<void>
  setBadge(options: { count: number }): Promise<void>
  clearNotifications(): Promise<void>
  /** The notification that the app was started by. */
  getLaunchNotification(): Promise<OpenedNotification>
  addListener(
    event: 'notificationOpened',
    listener: (notification: OpenedNotification) => void,
  ): Promise<PluginListenerHandle>
}

export interface OpenedNotification {
  /** What the server has put into it: an object, or its JSON. */
  extras?: unknown
}

const push = registerPlugin<PushClient>('Push')

/** The phone's push service; undefined in a browser and in a build without one. */
export function findPushClient(): PushClient | undefined {
  return Capacitor.isPluginAvailable('Push') ? push : undefined
}

/** Lets the phone's push service collect and deliver, or not. */
export async function setPushAuthorisation(enable: boolean): Promise<void> {
  await findPushClient()?.setAuth({ enable })
}
