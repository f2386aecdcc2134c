/*
 * Devices apply to be bound through an open call, and administrators list, decide on and delete
 * these applications. All calls share store.deviceBindings: an application enters it with status
 * 0, and a check moves it to 1 or 2 and notes the time. The calls that change or delete a binding
 * test the role first and then look it up.
 */
import { call, malformedField, openCall, QuietRefusal, Refusal, type Area } from '../calls.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'

export default (store: Store): Area => ({
  'bind/request': openCall(
    { device_id: 'text', name: 'text', mobile: 'text', device_type: 'text', remark: 'text' },
    ({ body: { device_id, name, mobile, device_type, remark } }) => {
      const bindings = store.deviceBindings
      // A binding with status 2 doesn't count, so such a device can apply again and gets a further
      // record.
      if (bindings.some((item) => item.device_id === device_id && item.status !== 2)) {
        throw new QuietRefusal(409, {
          zh: '该设备已申请或已绑定',
          en: 'This device is bound or has applied already',
        })
      }
      // The new id is one above the highest: 1 and 3 give 4. The 0 makes an empty list start at 1.
      bindings.push({
        id: Math.max(0, ...bindings.map(({ id }) => id)) + 1,
        device_id,
        status: 0,
        name,
        mobile,
        device_type,
        remark,
        created_at: formatDateTime(new Date()),
        checked_at: null,
      })
    },
  ),

  'bind/list': call({}, ({ account }) => {
    requireAdministrator(account)
    return store.deviceBindings
  }),

  'bind/check': call(
    { id: 'integer', device_id: 'text', status: 'integer' },
    ({ body: { id, device_id, status }, account }) => {
      // Tested before the lookup, so others get the 403 whether or not the binding exists.
      requireAdministrator(account)
      if (status !== 1 && status !== 2)
        throw malformedField('status', { zh: '1 或 2', en: '1 or 2' })
      const binding = findBinding(store, id, device_id)
      binding.status = status
      binding.checked_at = formatDateTime(new Date())
    },
  ),

  'bind/delete': call({ id: 'integer', device_id: 'text' }, ({ body, account }) => {
    requireAdministrator(account)
    const binding = findBinding(store, body.id, body.device_id)
    store.deviceBindings = store.deviceBindings.filter((item) => item !== binding)
  }),
})

function requireAdministrator({ user }: Account) {
  if (user.role === 'administrator') return
  throw new Refusal(403, {
    zh: '只有管理员可以管理设备绑定',
    en: 'Only an administrator may manage the bound devices',
  })
}

/**
 * Id and device must both match: once the highest id is deleted, the next application gets the
 * same number.
 */
function findBinding({ deviceBindings }: Store, id: number, deviceId: string) {
  const binding = deviceBindings.find((item) => item.id === id && item.device_id === deviceId)
  if (binding) return binding
  throw new QuietRefusal(404, { zh: '没有这条绑定记录', en: 'There is no such binding' })
}
