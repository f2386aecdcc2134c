import { deployment } from '@/core/deployment'
import { onAppEvent } from '@/core/events'
import { debugLog } from '@/core/log'
import { currentSession, type UserSession } from '@/core/session'
import { getDeviceInfo } from '@/platform/device'
import { findPushClient, type PushClient } from '@/platform/push'
import { openPushExtras } from './push-payload'

const CHANNEL = 'xelun_erp_channel'
/** The home page comes first. */
const SET_UP_DELAY = 3000
/** Nobody waits longer than this to sign out. */
const SIGN_OUT_TIMEOUT = 3000

/** What the app was started by is not opened again for whoever signs in next. */
let isLaunchOver = false

/** Lets the server reach the signed-in user on this phone, as long as he is signed in. */
export class PushService {
  private registrationId = ''
  /** The server has been told where to reach him, whatever it made of that. */
  private isTold = false
  private tags: string[] = []

  constructor(
    private readonly session: UserSession,
    private readonly client: PushClient,
  ) {
    session.signOutListeners.add(() => this.unregisterPushDevice())
  }

  async startPushService() {
    const { client, session } = this
    await client.setAuth({ enable: true })
    const listening = await client.addListener('notificationOpened', ({ extras }) => {
      void client.setBadge({ count: 0 }).catch(debugLog)
      void openPushExtras(extras).catch(debugLog)
    })
    const setUp = setTimeout(() => void this.setUpPushClient().catch(debugLog), SET_UP_DELAY)
    const end = () => {
      clearTimeout(setUp)
      void listening.remove().catch(debugLog)
      void this.clearPushRegistration().catch(debugLog)
    }
    if (session.ended) return end()
    session.signal.addEventListener('abort', end)
    if (isLaunchOver) return
    isLaunchOver = true
    const { extras } = await client.getLaunchNotification()
    if (extras) await openPushExtras(extras)
  }

  private async setUpPushClient() {
    const { client, session } = this
    await client.requestAuthority({ sound: true, alert: true, badge: true })
    await client.setUp({
      appKey: deployment.pushAppKey,
      channel: CHANNEL,
      production: true,
      debug: false,
    })
    if (session.ended) return
    const register = () => this.registerPushDevice().catch(debugLog)
    session.signal.addEventListener('abort', onAppEvent('appLifecycleStateResumed', register))
    await register()
    if (!session.guid || session.ended) return
    this.tags = [session.guid.toLowerCase().replaceAll('-', '')]
    await client.setTags({ tags: this.tags })
  }

  /** Without a network the phone may have no id yet, or the server doesn't hear of it. */
  private async registerPushDevice() {
    if (this.isTold) return
    this.registrationId = (await this.client.getRegistrationId()).id ?? ''
    if (!this.registrationId) return
    const { manufacturer, brand, device, model, product, deviceId } = await getDeviceInfo()
    const data = {
      rid: this.registrationId,
      manufacturer,
      brand,
      device,
      model,
      product,
      device_id: deviceId,
    }
    const answer = await this.session.postForResult('push/register', data).catch(debugLog)
    this.isTold = answer !== undefined
  }

  /** When the server does not hear of it, at least nothing stays on the phone's screen. */
  private async unregisterPushDevice() {
    if (!this.registrationId) return
    try {
      const data = { rid: this.registrationId }
      await this.session.writeData('push/un-register', { data, timeout: SIGN_OUT_TIMEOUT })
    } catch (error) {
      debugLog('unregisterPushDevice: ', error)
      await this.client.setBadge({ count: 0 })
      await this.client.clearNotifications()
    }
  }

  private async clearPushRegistration() {
    this.registrationId = ''
    await this.client.deleteTags({ tags: this.tags })
    await this.client.deleteAlias()
  }
}

/** Runs each time somebody has signed in. */
export async function startPush() {
  const client = findPushClient()
  if (!client) return
  await new PushService(currentSession(), client).startPushService().catch(debugLog)
}
