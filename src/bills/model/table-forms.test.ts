/*
 * Checks which layout and field definitions TableForms finds for a table, and when its load asks
 * the server for missing fields. Each test signs in first, since the session is handed both to
 * TableForms and to the layout service.
 */
import { expect, test } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { FormLayout, parseFormSetFields } from '@/forms/layouts/form-layout'
import { formLayoutService } from '@/forms/layouts/layout-service'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { TableForms } from './table-forms'

const server = await connectSampleServer()

test('a form that has no layout is not edited with the few fields of the list', async () => {
  const session = await login('demo123', 'demo')
  await startSignedInSession(session)
  const layout = new FormLayout(39000701, 0)
  // One field is needed: the lookup passes over layouts without any.
  layout.phone = layout.tablet = parseFormSetFields([{ field_name: 'remark' }])
  formLayoutService(session).registerFormLayout(layout)
  const layoutToEdit = (form_id_edit: number) =>
    new TableForms({ form_id: 39000701, form_id_edit }, session).edit.layout
  // The edit id is not 0, so only 39000702 is looked up, and the layout of 39000701 stays out.
  expect(layoutToEdit(39000702)).toBeUndefined()
  // Where there is no such form, that of the list serves.
  expect(layoutToEdit(0)).toBe(layout)
})

test.each([
  ['product', 'sale/field'],
  ['fee', 'common/field'],
  ['head_info', 'common/head-info-field'],
])('fields that a module does not tell with its own are asked for: %s', async (name, path) => {
  const session = await login('demo123', 'demo')
  await startSignedInSession(session)
  const forms = new TableForms({ name, form_id: 39000703 }, session, 'fixed', path)
  // Load sends a request only while this list is empty.
  expect(forms.edit.definitions).toEqual([])
  await forms.load()
  expect(forms.edit.definitions).not.toEqual([])
})

test('a server that has no fields of a part is asked once, however many rows have such parts', async () => {
  const session = await login('demo123', 'demo')
  await startSignedInSession(session)
  const table = { name: 'product', form_id: 39000704 }
  const forms = new TableForms(table, session, 'fixed', 'sale/field')
  server.disturb('sale/field', { body: JSON.stringify({ err_code: 0, result: [] }) })
  // Counting from here leaves out what signing in has sent.
  const sent = server.requests.length
  await Promise.all([forms.load(), forms.load()])
  // The definitions are still empty now, so only the remembered first call prevents another
  // request.
  await forms.load()
  server.disturb('sale/field')
  expect(server.requests.slice(sent).filter(({ path }) => path === 'sale/field')).toHaveLength(1)
})
