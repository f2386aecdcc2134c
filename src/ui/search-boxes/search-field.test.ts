// @vitest-environment jsdom
import { createApp } from 'vue'
import { expect, test } from 'vitest'
import { composeWord } from '../../../tests/unit/compose-word.ts'
import SearchField from './SearchField.vue'

test.each([
  ['the search key takes in the word that a phone still composes', 13, ['Lee']],
  ['the key that ends a composed word searches for nothing', 229, []],
])('%s', (_, keyCode, expected) => {
  const searches: string[] = []
  const onSearch = (text: string) => searches.push(text)
  // The modelValue passed in stays empty throughout, so Lee can only come from what was composed
  // in the input.
  const app = createApp(Object(SearchField), { modelValue: '', onSearch })
  app.mount(document.body)
  const input = document.querySelector('input')
  if (!input) throw new Error('no input')
  input.focus()
  composeWord(input, 'Lee')
  // Both rows claim to be composing, so only the keyCode tells them apart: 13 is Enter itself, 229
  // a key that the input method is handling.
  const key = { key: 'Enter', keyCode, isComposing: true }
  input.dispatchEvent(new KeyboardEvent('keydown', key))
  expect(searches).toEqual(expected)
  app.unmount()
})
