// @vitest-environment jsdom
import { createApp, nextTick } from 'vue'
import { expect, onTestFinished, test } from 'vitest'
import { composeWord } from '../../../tests/unit/compose-word.ts'
import ChatInputBar from './ChatInputBar.vue'

/**
 * The bar is put into the document because elements outside it cannot take the focus. The clean-up
 * is registered before the input is looked for, so it runs even if that throws.
 */
function showBar(moreActions: object[] = []) {
  const place = document.createElement('div')
  document.body.append(place)
  const app = createApp(ChatInputBar, { modelValue: '', moreActions })
  app.mount(place)
  onTestFinished(() => {
    app.unmount()
    place.remove()
  })
  const input = place.querySelector('textarea')
  if (!input) throw new Error('no input')
  return { place, input }
}

test('a single word can be sent while the keyboard still composes it', async () => {
  const { place, input } = showBar()
  composeWord(input, 'Thanks')
  await nextTick()
  expect(place.querySelector('.send')).not.toBeNull()
})

test('several emoji go to where the cursor was, and no keyboard takes their place', async () => {
  const { place, input } = showBar()
  input.focus()
  input.value = 'ab'
  input.dispatchEvent(new Event('input'))
  await nextTick()
  input.setSelectionRange(1, 1)
  // Bound before the method is replaced, or the replacement would call itself.
  const select = input.setSelectionRange.bind(input)
  // As Safari does it.
  input.setSelectionRange = (...range) => {
    input.focus()
    select(...range)
  }
  const tap = async (name: string) => {
    const buttons = [...place.querySelectorAll('button')]
    // Finds a button by its label, or by its content where it has none.
    buttons.find((button) => (button.ariaLabel ?? button.innerHTML).includes(name))?.click()
    await nextTick()
  }
  await tap('chat.expression')
  await tap('🙂')
  await tap('😕')
  expect(input.value).toBe('a🙂😕b')
  expect(document.activeElement).not.toBe(input)
  input.focus()
  // Positions count UTF-16 units: 1 for the letter and 2 for each emoji, so the cursor stands at
  // 5, behind both.
  expect(input.selectionStart).toBe('a🙂😕'.length)
})

test.each([true, false])('the panel of pictures closes when one is sent: %s', async (isSent) => {
  const { place } = showBar([{ label: 'picture', icon: 'photo', run: async () => isSent }])
  place.querySelector('button')?.click()
  await nextTick()
  place.querySelector<HTMLElement>('.more button')?.click()
  // A timer runs after the promises already settled, so the bar has had the answer of the action
  // by then.
  await new Promise((resolve) => setTimeout(resolve))
  expect(place.querySelector('.more') === null).toBe(isSent)
})
