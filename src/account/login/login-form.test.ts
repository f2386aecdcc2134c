/*
 * Drives the login form against a sample server and checks when it keeps and when it drops what
 * was typed. The form and the sign-in state are shared by the whole module, so each test starts
 * from what the one before has left. Disturbed paths answer wrongly until they are named again
 * without an answer.
 */
import { expect, test } from 'vitest'
import { login } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { signInHolder } from '../sign-in'
import { currentLoginForm } from './login-form'

const server = await connectSampleServer()

const logins = () => server.requests.filter(({ path }) => path === 'login')

/**
 * Takes the current form, not a new one, so a test sees whether it is still the same after a
 * failure.
 */
async function logIn(userName: string, password: string) {
  const form = currentLoginForm()
  Object.assign(form, { userName, password })
  await form.submitLogin()
  return form
}

test('a form with an empty field is not sent', async () => {
  const failure = { state: 'LoginFailed', message: 'common.login_check_required' }
  expect(await logIn('demo', '')).toMatchObject(failure)
  expect(await logIn('', 'demo123')).toMatchObject(failure)
  expect(logins()).toHaveLength(0)
})

test('after every failure the form still holds what was typed', async () => {
  const typed = { userName: 'demo', password: 'wrong' }
  expect(await logIn('demo', 'wrong')).toMatchObject({ ...typed, message: '用户名或密码错误' })

  server.disturb('login', { body: '{"err_code":0,"data":{}}' })
  expect(await logIn('demo', 'wrong')).toMatchObject({
    ...typed,
    message: 'common.authenticate_failed',
  })
  server.disturb('login')

  // The sign-in itself goes well, but what a signed-in user needs does not arrive.
  server.disturb('system/login-user', { status: 500 })
  await logIn('demo', 'demo123')
  server.disturb('system/login-user')
  // Nobody became signed in, so the watcher on that state has not dropped the form.
  expect(signInHolder.state).toBe('SignedOut')
  expect(currentLoginForm()).toMatchObject({ userName: 'demo', password: 'demo123' })
})

test('one attempt runs at a time, and the next form begins empty', async () => {
  // Requests add up over the tests of this file; only those after this count belong here.
  const before = logins().length
  const form = currentLoginForm()
  // The first call marks the form as in progress before it waits for the server, so the second
  // returns without sending. Matching an array of one below proves that.
  const attempts = [logIn(' demo ', 'demo123'), form.submitLogin()]
  expect(form.state).toBe('LoginInProgress')
  await Promise.all(attempts)
  expect(logins().slice(before)).toMatchObject([{ body: { user_name: 'demo' } }])
  expect(signInHolder.state).toBe('SignedIn')
  expect(currentLoginForm()).toMatchObject({
    userName: '',
    password: '',
    agreementAccepted: false,
  })
})

test('what was typed is gone once somebody is signed in without the form', async () => {
  // The test before leaves a user signed in. The form is dropped when that changes, so this one
  // has to begin signed out.
  await signInHolder.signOut()
  Object.assign(currentLoginForm(), { userName: 'demo', password: 'secret' })
  // Signs in past the form, as a stored session would.
  await signInHolder.completeSignIn(await login('demo123', 'demo'))
  await signInHolder.signOut()
  expect(currentLoginForm()).toMatchObject({ userName: '', password: '' })
})
