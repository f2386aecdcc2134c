// @vitest-environment jsdom
import { createApp } from 'vue'
import { expect, test, vi } from 'vitest'
import { parseFieldDefinitions } from '../fields/definition'
import { RecordRowModel } from '../record/record-row-model'
import FormView from './FormView.vue'

const makeDefinitions = (length: number) =>
  parseFieldDefinitions(
    Array.from({ length }, (_, index) => ({ field_name: `note${index}`, sys_type: 'nvarchar' })),
  )

test('a record that gets a longer form while it is shown has an editor for each field', async () => {
  const row = new RecordRowModel(1, 1)
  row.rebuildFormFields({ definitions: makeDefinitions(2) })
  const place = document.createElement('div')
  const app = createApp(FormView, { row })
  app.mount(place)
  const countEditors = () => place.querySelectorAll('[data-field] > *').length
  await vi.waitFor(() => expect(countEditors()).toBe(2))
  // Lets a frame pass, so that the longer form comes to a view already drawn with two fields and
  // not to its first drawing.
  await new Promise(requestAnimationFrame)

  // The same row gets 41 fields in place of 2 without a new mount, so the view has to follow the
  // row by itself.
  row.rebuildFormFields({ definitions: makeDefinitions(41) })
  await vi.waitFor(() => expect(countEditors()).toBe(41))
  app.unmount()
})
