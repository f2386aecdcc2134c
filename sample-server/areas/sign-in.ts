import { openCall, Refusal, type Area } from '../calls.ts'
import { company } from '../data/company.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { avatarAddress } from './account.ts'

export default (store: Store): Area => {
  const issueToken = (account: Account) => {
    const { token, expiresAt } = store.issueToken(account)
    return { token, expired_at: formatDateTime(expiresAt) }
  }

  return {
    login: openCall(
      { app_id: 'text', device_id: 'text?', user_name: 'text', password: 'text' },
      ({ body }) => {
        const account = store.accounts.get(body.user_name)
        if (!account?.hasPassword(body.password)) {
          throw new Refusal(401, {
            zh: '用户名或密码错误',
            en: 'The user name or the password is wrong',
          })
        }
        refuseRejectedDevice(store, body.device_id)
        const { user } = account
        return {
          ...issueToken(account),
          guid: company.guid,
          personal_name: user.name,
          avatar: avatarAddress(user, 64),
        }
      },
    ),

    // Both judge the token that the app had stored: by the time they arrive, the one in the header
    // may already be its successor.
    'login-check': openCall({ app_id: 'text', device_id: 'text?', token: 'text' }, ({ body }) => {
      store.findRenewable(body.token)
      refuseRejectedDevice(store, body.device_id)
    }),
    'token/refresh': openCall({ token: 'text' }, ({ body }) =>
      issueToken(store.findRenewable(body.token)),
    ),
  }
}

/** Devices need no binding here, but one that an administrator turned down stays outside. */
function refuseRejectedDevice({ deviceBindings }: Store, deviceId?: string | null) {
  const states = deviceBindings.filter((item) => item.device_id === deviceId).map((b) => b.status)
  if (!states.includes(2) || states.includes(1)) return
  throw new Refusal(403, {
    zh: '该设备未绑定，请申请绑定',
    en: 'This device is not bound, please apply for it',
  })
}
