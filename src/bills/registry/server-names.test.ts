/*
 * The watchers of server-names run here against the sample server, and what they put in place is
 * read back through translateKey, first after signing in and then after the dictionary is read
 * anew.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { followServerNames } from './server-names'

const server = await connectSampleServer()

it('calls the modules as the company does, also when its names come anew after a change of the language', async () => {
  const answerName = (value_field: string) => {
    const result = { DictModules: [{ key_field: '1700', value_field }] }
    server.disturb('dictionary/get', { body: JSON.stringify({ err_code: 0, result }) })
  }
  const shows = (name: string) =>
    vi.waitFor(() => expect(translateKey('module.sale')).toBe(name), { timeout: 3000 })
  await startSignedInSession(await login('demo123', 'demo'))
  answerName('Export contract')
  // The first answer must stand by now: the watchers are immediate and may ask for the names at
  // once.
  followServerNames()
  await shows('Export contract')
  answerName('外销合同')
  await dictionaryCache().readAnew()
  await shows('外销合同')
})
