/*
 * Opens a linked mail as a signed-in user and checks whether the mail page or an error message
 * appears. The handler under test registers itself when it is imported. Each case replaces the
 * server's profile and mail, and the page stack is mocked, so only the requested route is
 * recorded.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { moduleIds } from '@/core/module-ids'
import { openLinkedRecord } from '@/bills/registry/module-handlers'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import './module-handler'

const server = await connectSampleServer()
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)

/**
 * Both users are managed, but `fangzhi` only has an entry under 100. So the same owner is let
 * through for DEPARTMENT and refused for RANGE.
 */
const profile = (manage_type: number) => ({
  modules: '200',
  manage_type,
  manage_user: [{ op_code: 'xuhan' }, { op_code: 'fangzhi' }],
  manage_user_module: { xuhan: { 200: [20006] }, fangzhi: { 100: [10001] } },
})
const [NOBODY, DEPARTMENT, RANGE] = [0, 2, 3]
const ownedBy = (op_code: string) => ({ err_code: 0, result: { mail: { id: 7, op_code } } })

// Message and recorded calls outlive a case; clearing the mock keeps its resolved value.
afterEach(() => {
  overlay.hide()
  openPage.mockClear()
})

// LinYue and Xuhan differ from the codes signed in with or managed only in their capitals, which
// must not matter.
it.each([
  ['his own', NOBODY, ownedBy('LinYue'), undefined],
  ["a colleague's", NOBODY, ownedBy('xuhan'), 'mail.not_yours'],
  ["a colleague's", DEPARTMENT, ownedBy('fangzhi'), undefined],
  ["a colleague's", RANGE, ownedBy('Xuhan'), undefined],
  ["a colleague's", RANGE, ownedBy('fangzhi'), 'mail.not_yours'],
  ["nobody's", RANGE, ownedBy(''), 'mail.not_yours'],
  ['missing', RANGE, { err_code: 0, result: { mail: null } }, 'mail.mail_gone'],
  ['deleted', RANGE, { err_code: 404, err_msg: 'no row 7' }, 'mail.mail_gone'],
])('a link opens a mail that is %s, for who manages %i: %o', async (_, type, answer, problem) => {
  const bodies = { 'system/login-user': { err_code: 0, result: profile(type) }, 'mail/get': answer }
  for (const [path, body] of Object.entries(bodies)) {
    server.disturb(path, { body: JSON.stringify(body) })
  }
  await startSignedInSession(await login('demo123', 'linyue'))
  await openLinkedRecord({ module_id: moduleIds.mail, record_id: 7 })
  expect(overlay.content?.text).toBe(problem)
  expect(openPage.mock.calls.map(([route]) => route)).toEqual(problem ? [] : ['/mail/view'])
})
