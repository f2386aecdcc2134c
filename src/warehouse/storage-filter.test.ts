/*
 * Signs in to a sample server and checks what loadStorageFilter leaves on a form field: a
 * predicate that passes the allowed warehouses, or none when the answer carries null or a refusal.
 * All rounds share one server and one field, so each starts with a fresh sign-in, without which
 * the cached answer would be used again.
 */
import { expect, it } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { loadStorageFilter } from './storage-filter'

const server = await connectSampleServer()
const signIn = async () => startSignedInSession(await login('demo123', 'demo'))

it('offers the warehouses that the user may use', async () => {
  await signIn()
  await dictionaryCache().loadDictionary('DictStorage')
  const row = new RecordRowModel(-1, 1)
  const definition = { field_name: 'storageid', sys_type: 'int', dict_name: 'DictStorage' }
  row.rebuildFormFields({ definitions: parseFieldDefinitions([definition]) })
  const storage = row.findFormField('storageid')
  await loadStorageFilter(storage)
  const offered = storage?.dictionary?.items.filter((item) => storage.itemFilter?.(item))
  expect(offered?.map(({ key }) => key)).toEqual(['1', '2'])

  // He may use them all, or isn't told which: then the server judges what he saves.
  for (const answer of [
    { err_code: 0, result: { data: null } },
    { err_code: 403, result: null },
  ]) {
    server.disturb('dictionary/storage', { body: JSON.stringify(answer) })
    await signIn()
    // A predicate left from the first load would fail the check below, since loadStorageFilter
    // returns early on null data without touching the field.
    if (storage) storage.itemFilter = undefined
    // Emptied after the sign-in, so that the two loads alone are counted.
    server.requests.length = 0
    // Each row of goods has such a field.
    for (const field of [storage, storage]) await loadStorageFilter(field)
    expect(storage?.itemFilter).toBeUndefined()
    // A refusal has the sign-in judged besides.
    const asked = server.requests.filter(({ path }) => path === 'dictionary/storage')
    // Two loads make one request, even when refused: askForWarehouses turns the refusal into an
    // empty object, which is cached like an answer.
    expect(asked).toHaveLength(1)
  }
})
