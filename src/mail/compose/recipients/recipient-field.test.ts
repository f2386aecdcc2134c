// @vitest-environment jsdom
import { createApp, h, nextTick, ref } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { setCurrentSession, UserSession } from '@/core/session'
import { composeWord } from '../../../../tests/unit/compose-word.ts'
import type { MailAddress } from '../../mime/addresses'
import RecipientContactPicker from './RecipientContactPicker.vue'
import RecipientField from './RecipientField.vue'

function showField() {
  // There is no handler for a new modelValue, so the field must change this very array for a test
  // to see its recipients. The typed text, in contrast, is handed back through its update event.
  const recipients = ref<MailAddress[]>([])
  const typed = ref('')
  const place = document.createElement('div')
  document.body.append(place)
  const app = createApp(() =>
    h(RecipientField, {
      label: 'To',
      modelValue: recipients.value,
      typed: typed.value,
      'onUpdate:typed': (text: string) => (typed.value = text),
    }),
  )
  app.mount(place)
  // Registered before the input is looked for, so the page is cleared even if that fails.
  onTestFinished(() => {
    app.unmount()
    place.remove()
  })
  const input = place.querySelector('input')
  if (!input) throw new Error('no input')
  input.focus()
  const type = async (text: string) => {
    input.value = text
    // Setting the value from code fires no event, so the field would not notice the text without
    // this one.
    input.dispatchEvent(new Event('input'))
    await nextTick()
  }
  return { recipients, place, input, type }
}

test('the key that ends an address takes all of it, also what a phone still composes', async () => {
  const { recipients, input, type } = showField()
  await type('lee@mugs.example.')
  composeWord(input, 'lee@mugs.example.com')
  await nextTick()
  input.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, isComposing: true }),
  )
  await nextTick()
  expect(recipients.value.map(({ address }) => address)).toEqual(['lee@mugs.example.com'])
  expect(input.value).toBe('')
})

test('suggests those who are meant by what has been typed', async () => {
  const session = new UserSession(undefined)
  const people = [{ name: 'Lee', email: 'lee@mugs.example' }]
  const load = vi.spyOn(session, 'loadDataList').mockResolvedValue(people)
  setCurrentSession(session)
  const { recipients, place, type } = showField()
  // One letter is too short for findAddressSuggestions, which asks from two on. Hence the single
  // call further down, with 'le'.
  await type('l')
  await type('le')
  const suggestion = await vi.waitUntil(() => place.querySelector('li'), 45_000)
  expect(load).toHaveBeenCalledExactlyOnceWith('mail/find-address', { data: { pattern: 'le' } })
  suggestion.click()
  expect(recipients.value).toEqual([{ name: 'Lee', address: 'lee@mugs.example' }])
})

test('whoever was ticked stays so while one searches for the next', async () => {
  // jsdom has neither these observers nor matchMedia, so empty ones stand in while the picker is
  // mounted.
  class Observer {
    observe() {}
    disconnect() {}
  }
  for (const name of ['ResizeObserver', 'IntersectionObserver']) vi.stubGlobal(name, Observer)
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  const session = new UserSession(undefined)
  // Every search finds one contact named like the pattern, and always with the same ids. The two
  // can thus be told apart only by name and address, and a choice kept by contact_id alone would
  // lose one.
  vi.spyOn(session, 'loadDataList').mockImplementation(async (_, options) => {
    // Object turns missing data into an empty object, so taking the pattern out of it can't throw.
    const { pattern } = Object(options?.data)
    return [{ contact_id: 1, customer_id: 1, name: pattern, email: `${pattern}@mugs.example` }]
  })
  setCurrentSession(session)
  const onClose = vi.fn()
  const place = document.createElement('div')
  document.body.append(place)
  const app = createApp(RecipientContactPicker, { onClose })
  app.mount(place)
  onTestFinished(() => {
    app.unmount()
    place.remove()
  })
  const input = place.querySelector('input')
  for (const name of ['vidal', 'ferreira']) {
    if (input) input.value = name
    input?.dispatchEvent(new Event('input'))
    // The row of the new search must be there before the click, which could otherwise hit vidal's
    // row again and untick him.
    await vi.waitFor(() => expect(place.querySelector('.contact')?.textContent).toContain(name))
    place.querySelector<HTMLElement>('.contact input')?.click()
  }
  await nextTick()
  const buttons = [...place.querySelectorAll('button')]
  // The label carries the number of those chosen, so the button is found only if both ticks have
  // lasted; if not, onClose is never called.
  buttons.find(({ textContent }) => textContent.includes('common.ok (2)'))?.click()
  expect(onClose).toHaveBeenCalledWith([
    expect.objectContaining({ name: 'vidal' }),
    expect.objectContaining({ name: 'ferreira' }),
  ])
})
