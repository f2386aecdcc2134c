// @vitest-environment jsdom
import { createApp, nextTick } from 'vue'
import { expect, test } from 'vitest'
import { composeWord } from '../../../tests/unit/compose-word.ts'
import ChatInputBar from './ChatInputBar.vue'

test('a single word can be sent while the keyboard still composes it', async () => {
  const place = document.createElement('div')
  const app = createApp(ChatInputBar, { modelValue: '', moreActions: [] })
  app.mount(place)
  const input = place.querySelector('textarea')
  if (!input) throw new Error('no input')
  composeWord(input, 'Thanks')
  await nextTick()
  expect(place.querySelector('.send')).not.toBeNull()
  app.unmount()
})
