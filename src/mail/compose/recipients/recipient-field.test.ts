// @vitest-environment jsdom
import { createApp, h, nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { composeWord } from '../../../../tests/unit/compose-word.ts'
import type { MailAddress } from '../../mime/addresses'
import RecipientField from './RecipientField.vue'

test('the key that ends an address takes all of it, also what a phone still composes', async () => {
  const recipients = ref<MailAddress[]>([])
  const typed = ref('')
  const place = document.createElement('div')
  const app = createApp(() =>
    h(RecipientField, {
      label: 'To',
      modelValue: recipients.value,
      typed: typed.value,
      'onUpdate:typed': (text: string) => (typed.value = text),
    }),
  )
  app.mount(place)
  const input = place.querySelector('input')
  if (!input) throw new Error('no input')
  input.dispatchEvent(new Event('focus'))
  input.value = 'lee@mugs.example.'
  input.dispatchEvent(new Event('input'))
  await nextTick()
  composeWord(input, 'lee@mugs.example.com')
  await nextTick()
  input.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, isComposing: true }),
  )
  await nextTick()
  expect(recipients.value.map(({ address }) => address)).toEqual(['lee@mugs.example.com'])
  expect(input.value).toBe('')
  app.unmount()
})
