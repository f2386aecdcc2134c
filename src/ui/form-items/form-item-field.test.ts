// @vitest-environment jsdom
import { createApp } from 'vue'
import { expect, test } from 'vitest'
import FormItemField from './FormItemField.vue'
import { NumberFormItem, TextFormItem } from './form-items'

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
