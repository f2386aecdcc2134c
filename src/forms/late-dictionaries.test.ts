/*
 * Checks that saving reduces a key|label value to its key even when the dictionary request failed
 * at first. The steps run in order: fail the list, build the row, link the fields, load, then
 * save.
 */
import { expect, test } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { parseFieldDefinitions } from './fields/definition'
import { RecordRowModel } from './record/record-row-model'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

test('a choice that a page has made depend on another is saved as its key, also if its dictionary comes late', async () => {
  server.disturb('dictionary/list', { status: 502 })
  const text = { sys_type: 'nvarchar' }
  const row = new RecordRowModel(7, 1)
  row.rebuildFormFields({
    definitions: parseFieldDefinitions([
      { ...text, field_name: 'province', dict_name: 'DictHaven' },
      { ...text, field_name: 'country', dict_name: 'DictCountry' },
    ]),
    data: { province: 'DEHAM|汉堡', country: 'DE' },
  })
  // The link is made only after the fields exist, so province becomes dependent with its value
  // already set.
  row.findFormField('province')?.redefine({ parent_dict_field_name: 'country' })
  expect(await row.loadRowDictionaries()).toBe(false)
  server.disturb('dictionary/list')
  // The hooks run after the failed load and must still turn 'DEHAM|汉堡' into 'DEHAM'.
  await row.runBeforeSaveHooks()
  expect(row.data.province).toBe('DEHAM')
})
