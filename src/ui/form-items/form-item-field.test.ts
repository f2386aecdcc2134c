// @vitest-environment jsdom
import { createApp, nextTick } from 'vue'
import { expect, test } from 'vitest'
import { composeWord } from '../../../tests/unit/compose-word.ts'
import FormItemField from './FormItemField.vue'
import { NumberFormItem, TextFormItem } from './form-items'

// The label plays no part in the first row: the given `inputmode` decides. Without one, a number
// item brings up the numeric keyboard.
test.each([
  [new TextFormItem({ label: 'Mobile' }), { inputmode: 'tel' }, 'tel'],
  [new NumberFormItem({ label: 'Port' }), {}, 'numeric'],
])('a phone shows the keyboard that fits', (item, attributes, keyboard) => {
  const place = document.createElement('div')
  const app = createApp(FormItemField, { item, attributes })
  app.mount(place)
  expect(place.querySelector('input')?.getAttribute('inputmode')).toBe(keyboard)
  app.unmount()
})

// The item already has the text before the word is finished, and emptying the item must reach the
// textarea even then.
test('a text is cleared while the keyboard still composes its last word', async () => {
  const place = document.createElement('div')
  const item = new TextFormItem({ label: 'Remarks', lines: 2 })
  const app = createApp(FormItemField, { item })
  app.mount(place)
  const entry = place.querySelector('textarea')
  if (!entry) throw new Error('no entry')
  composeWord(entry, 'fragi')
  expect(item.text).toBe('fragi')
  // Lets the typed text be rendered first. Vue gathers the changes of one tick, so without this
  // wait typing and clearing would merge into a single update.
  await nextTick()
  item.change('')
  await nextTick()
  expect(entry.value).toBe('')
  app.unmount()
})
