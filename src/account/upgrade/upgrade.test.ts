/*
 * Tests the comparison of versions, the memory of a declined one, the app's code, and the request
 * for an upgrade against a sample server.
 */
import { setCurrentSession, UserSession } from '@/core/session'
import { expect, test } from 'vitest'
import { startSampleServer } from '../../../sample-server/server.ts'
import { fetchUpgradeInfo } from './upgrade-info'
import {
  appCode,
  declineUpgradeVersion,
  isNewerVersion,
  isUpgradeVersionDeclined,
} from './versions'

test.each([
  ['2.0.10', '2.0.1', true],
  ['1.10.0', '1.9.0', true],
  ['1.9.0', '1.10.0', false],
  ['1.2', '1.2', false],
  ['1.2.1', '1.2', true],
  ['1.2', '1.2.1', false],
])('%s is newer than %s: %s', (version, than, newer) => {
  expect(isNewerVersion(version, than)).toBe(newer)
})

// The steps build on one stored preference, so their order matters. As plain text 3.10.0 would
// sort before 3.9.0; compared by number it is newer and is offered.
test('a declined version is offered again only as a newer one', async () => {
  expect(await isUpgradeVersionDeclined('3.1.0')).toBe(false)
  await declineUpgradeVersion('3.9.0')
  expect(await isUpgradeVersionDeclined('3.1.0')).toBe(true)
  expect(await isUpgradeVersionDeclined('3.9.0')).toBe(true)
  expect(await isUpgradeVersionDeclined('3.10.0')).toBe(false)
})

// A last part "T" is dropped only if others remain, so "T" alone stays. In "com.company.2"
// removing the 2 leaves nothing, and the name steps in.
test.each([
  ['com.company.erp', 'erp'],
  ['com.company.erp.T', 'erp'],
  ['com.company.erp2', 'erp'],
  ['T', 'T'],
  ['com.company.2', 'Name'],
])('the upgrade service knows %s as %s', (id, code) => {
  expect(appCode({ id, name: 'Name' })).toBe(code)
})

test('a version counts as offered only with the address of its package', async () => {
  const server = await startSampleServer()
  const { port } = server
  // The request goes through the current session, so this must be set first.
  setCurrentSession(new UserSession({ host: '127.0.0.1', port }))
  expect(await fetchUpgradeInfo()).toMatchObject({
    version: server.store.newestAppVersion,
    url: expect.stringContaining(`http://127.0.0.1:${port}/file/`),
    fileName: 'zarn_erp.apk',
  })
  server.disturb('/upgrade/check-version', { body: '{"version":"9.0.0","url":""}' })
  expect(await fetchUpgradeInfo()).toBeUndefined()
  await server.close()
})
