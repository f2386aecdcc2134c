import type { JsonMap } from '@/core/json'
import { CONNECT_TIMEOUT, readEnvelope, type ServerRequests } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { getDeviceInfo } from '@/platform/device'

/** A sign-in that is refused, with the message for the user. */
export class LoginError extends Error {
  override name = 'LoginError'
}

interface SignInOptions {
  /** In milliseconds, for the answer; a server that can't be reached is given up sooner. */
  timeoutMs?: number
}

/** Has the server judge a password or a token. A refusal is a `LoginError`. */
export async function postSignIn(
  session: ServerRequests & { appId: string },
  path: 'login' | 'login-check',
  credentials: Record<string, string>,
  { timeoutMs }: SignInOptions = {},
): Promise<JsonMap> {
  const { deviceId } = await getDeviceInfo()
  const data = { app_id: session.appId || 'app', device_id: deviceId, ...credentials }
  const timeouts = { connectTimeout: CONNECT_TIMEOUT, timeoutMs }
  const answer = readEnvelope(await session.postRequest(path, { data, ...timeouts }))
  if (answer.code > 0) {
    throw new LoginError(answer.message || translateKey('common.authenticate_failed'))
  }
  return answer.data ?? {}
}
