/*
 * Runs binding requests, their administration, password changes and avatar changes against one
 * sample server that the whole file shares. Tests call the models directly, then look at three
 * things: the answer, the overlay that the user would see, and the requests that the server has
 * recorded. Translated texts appear here as their keys, while messages of the server come in its
 * own words. What one test has stored stays for the next, so their order counts; the overlay and
 * the record of requests are cleared before each.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { deviceBindings } from '../../sample-server/data/devices.ts'
import { changeAvatar } from './avatar/change-avatar'
import { cropPicture } from './avatar/crop-picture'
import { BindRequest } from './device-binding/bind-request'
import { DeviceBindings } from './device-binding/device-bindings'
import { PasswordForm } from './password/password-form'

const server = await connectSampleServer()

// Here "void" matters: the mock is itself a function, and Vitest calls a function that beforeAll
// returns as its cleanup.
beforeAll(() => void vi.spyOn(console, 'debug').mockImplementation(() => {}))
beforeEach(() => {
  overlay.hide()
  // Empties the array in place, as sentTo reads the same one through the server.
  server.requests.length = 0
})

/**
 * Bodies in the order of sending; an empty array proves that nothing went to this path.
 */
const sentTo = (path: string) =>
  server.requests.filter((request) => request.path === path).map(({ body }) => body)

/**
 * The defaults are valid, so a test spoils just the item that it names. An empty string counts as
 * given and isn't replaced by the default.
 */
function fillIn(deviceId: string, { name = '林悦', mobile = '13800000007', reason = '出差' } = {}) {
  const request = new BindRequest(deviceId)
  request.name.change(name)
  request.mobile.change(mobile)
  request.reason.change(reason)
  return request
}

// The numbers fail for different reasons: 128 and 154 are no accepted beginnings, and 1380000000
// has ten digits instead of eleven. Blanks and a line break count as empty.
test.each([
  [{ name: '  ' }, 'name', 'name_required'],
  [{ mobile: '' }, 'mobile', 'mobile_required'],
  [{ mobile: '12800000007' }, 'mobile', 'mobile_invalid'],
  [{ mobile: '1380000000' }, 'mobile', 'mobile_invalid'],
  [{ mobile: '15400000007' }, 'mobile', 'mobile_invalid'],
  [{ reason: '\n' }, 'reason', 'reason_required'],
] as const)('a binding with %o is not asked for', async (values, item, message) => {
  const request = fillIn('new-device', values)
  expect(await request.submitBindRequest()).toBe(false)
  expect(request[item].problem).toBe(`common.${message}`)
  expect(sentTo('bind/request')).toEqual([])
})

// The blanks around 14700000007 neither fail the check nor reach the server. The second request is
// valid in itself and gets refused for its device, which has applied already.
test('a device applies once, before anybody is signed in', async () => {
  expect(await fillIn('new-device', { mobile: ' 14700000007 ' }).submitBindRequest()).toBe(true)
  expect(sentTo('bind/request')).toMatchObject([{ mobile: '14700000007', device_type: 'web' }])
  expect(await fillIn('new-device').submitBindRequest()).toBe(false)
  expect(overlay.content?.look).toBe('error')
})

test('administrators pass, unbind and delete what was applied for', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  const { list } = new DeviceBindings()
  await list.loadMore()
  // The status finds an id in the sample data, and the row comes from the list. So rowOf(0) still
  // means the same device after its row has changed to status 1.
  const rowOf = (status: number) => {
    const { id } = deviceBindings.find((binding) => binding.status === status) ?? {}
    return list.findRow(id ?? 0)
  }
  const actionsOf = (status: number) => {
    const row = rowOf(status)
    return (row && list.options.rowActions?.(row)) ?? []
  }
  // Cuts off "common.", which has seven characters: "common.bind_cancel" becomes "bind_cancel".
  const titles = [0, 1, 2].map((status) => actionsOf(status).map(({ title }) => title.slice(7)))
  expect(titles).toEqual([['delete', 'rejected', 'passed'], ['bind_cancel'], ['delete', 'passed']])

  // Positions follow the titles above: index 2 passes an applied device, index 0 deletes an
  // unbound one.
  await actionsOf(0)[2]?.action?.()
  expect(rowOf(0)).toMatchObject({ status: 1 })
  await actionsOf(2)[0]?.action?.()
  expect(rowOf(2)).toBeUndefined()
})

test('a password is changed by who knows the old one', async () => {
  await startSignedInSession(await login('demo123', 'linyue'))
  const form = new PasswordForm()
  // The confirmation repeats the new password unless a third argument differs from it.
  const change = (old: string, next: string, again = next) => {
    form.old.change(old)
    form.new.change(next)
    form.confirmation.change(again)
    return form.changePassword()
  }
  expect(await change('', '')).toBe(false)
  expect([form.old.problem, form.new.problem]).toEqual([
    'common.old_password_required',
    'common.new_password_required',
  ])
  expect(await change('demo123', 'demo123')).toBe(false)
  expect(form.new.problem).toBe('common.password_different')
  expect(await change('demo123', 'abc', 'ABC')).toBe(false)
  expect(form.confirmation.problem).toBe('common.new_password_check')
  // The three refusals so far came from the form itself; the wrong old password below is the first
  // that the server judges.
  expect(sentTo('system/change-password')).toEqual([])
  expect(await change('wrong', ' abc ')).toBe(false)
  expect(overlay.content?.text).toBe('原密码错误')
  expect(await change('demo123', ' abc ')).toBe(true)
})

test('a picture that no phone can hold is refused with the reason', async () => {
  const picture = new File([], 'photo.png')
  // Pretends 31 MB, one more than the limit, without filling memory.
  Object.defineProperty(picture, 'size', { value: 31 * 1024 * 1024 })
  expect(await cropPicture(picture)).toBeUndefined()
  expect(overlay.content?.text).toContain('common.picture_too_large')
})

test('a picture that was not stored does not become the avatar', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  const change = () => changeAvatar(new File(['picture'], 'avatar.jpg'))
  // An upload that answers without a guid counts as failed, though the request itself went well.
  server.disturb('/file/upload/2', { body: '{"url":"/file/avatar.jpg"}' })
  expect(await change()).toBeUndefined()
  expect(overlay.content?.look).toBe('error')

  server.disturb('/file/upload/2', { hang: true })
  // Not awaited: the upload hangs, and the job must still be running when it is cancelled.
  const changing = change()
  overlay.content?.cancel?.()
  expect(await changing).toBe('cancelled')
  expect(sentTo('system/change-avatar')).toEqual([])
  server.disturb('/file/upload/2')
})

test.each(['', 'file/image/former.png'])('a new avatar shows in place of "%s"', async (former) => {
  await startSignedInSession(await login('demo123', 'boss'))
  // The address is replaced whether the profile had none or that of an older picture.
  currentSession().avatar = former
  await changeAvatar(new File(['picture'], 'avatar.jpg', { type: 'image/jpeg' }))
  expect(overlay.content?.text).toBe('common.modify_success')
  expect(currentSession().avatar).toContain('user_code=boss&')
})
