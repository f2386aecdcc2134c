/*
 * Measures and clears the cache on a storage folder that is emptied and filled anew before each
 * test, so the tests do not depend on their order.
 */
import { beforeEach, expect, test } from 'vitest'
import { files } from '@/platform/files'
import { clearCache, computeCacheSize } from './cache'

beforeEach(async () => {
  for (const { name } of await files.list('storage', '')) await files.remove('storage', name)
  await files.write('storage', 'download/upgrade/app.apk', '12345')
  await files.write('storage', 'download/a.txt', '123')
  await files.write('storage', 'cache', '1')
  await files.write('storage', 'logs/download/today.log', '1234567')
  await files.write('storage', 'mydownload', '1234567')
})

test('only downloads and the cache count, with all that they hold', async () => {
  // 5 + 3 + 1 bytes. The names are compared whole and only at the top level, so "mydownload" and
  // "logs/download" add nothing.
  expect(await computeCacheSize()).toBe(9)
})

test('clearing leaves everything else', async () => {
  expect(await clearCache()).toBe(true)
  expect(await computeCacheSize()).toBe(0)
  const left = await files.list('storage', '')
  expect(left.map(({ name }) => name).toSorted()).toEqual(['logs', 'mydownload'])
})
