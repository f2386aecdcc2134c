// @vitest-environment jsdom
import { createApp } from 'vue'
import { expect, test, vi } from 'vitest'
import { FieldDefinition } from '../../fields/definition'
import { RecordRowModel } from '../../record/record-row-model'
import SelectEditor from './SelectEditor.vue'

/**
 * The same choice as the 3 in the record, though the key is text.
 */
const option = { key: '3', text: 'By hand' }
// Vitest moves this call above the imports. That works because `option` is read only when `show`
// runs.
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: async () => option } }))

test('what is chosen already can be chosen again where something has not come of it', async () => {
  const row = new RecordRowModel(-1, 1)
  const definition = new FieldDefinition({ field_name: 'mode', sys_type: 'int' })
  row.rebuildFormFields({ definitions: [definition], data: { mode: 3 } })
  const [field] = row.fields
  if (!field) throw new Error('no field')
  field.offer([option])
  // The value stays the same, so this mark is what makes choosing it again count.
  field.isIncomplete = true
  const place = document.createElement('div')
  const app = createApp(SelectEditor, { field })
  app.mount(place)
  place.querySelector('[role=combobox]')?.dispatchEvent(new MouseEvent('click'))
  // The panel answers through a promise, so the change comes after the click.
  await vi.waitFor(() => expect(row.isModified).toBe(true))
  app.unmount()
})
