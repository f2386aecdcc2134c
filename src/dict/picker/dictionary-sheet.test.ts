// @vitest-environment jsdom
import { readFileSync } from 'node:fs'
import { createApp, h } from 'vue'
import { expect, it, vi } from 'vitest'
import { loadLocalization, setServerTranslationPacks } from '@/core/translations'
import { DictionaryDefinition, toShownCaptions } from '../dictionary'
import { DictionaryPicker } from './dictionary-picker'
import DictionarySheet from './DictionarySheet.vue'

// jsdom has no ResizeObserver. This one does nothing, so no change of size is ever reported.
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    disconnect() {}
  },
)

const product = { key: '7', value: 'K1001', filter: '' }

/** What OK answers after something was typed. */
async function confirm(typed: string, before: string) {
  // A new picker and a new sheet for each call, so that no choice or search is carried over to the
  // next.
  const picker = new DictionaryPicker({
    dictionary: new DictionaryDefinition({ dict_name: 'DictTest' }),
    // The record keeps no more than the number.
    selection: [{ ...product, key: '', value: before }],
    itemProvider: () => [product],
  })
  const onClose = vi.fn()
  const place = document.createElement('div')
  const app = createApp(() => h(DictionarySheet, { picker, allowTyping: true, onClose }))
  app.mount(place)
  const input = place.querySelector('input')
  if (!input) throw new Error('no search')
  // Setting the value from a script fires no event, so the input event has to follow by hand. The
  // click comes in the same turn, before any search can have finished: OK has to wait for the
  // answer.
  input.value = typed
  input.dispatchEvent(new Event('input'))
  place.querySelector<HTMLElement>('.ok')?.click()
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled())
  app.unmount()
  return onClose.mock.lastCall?.[0]
}

it('takes the entry that is typed, and leaves a choice alone that is only looked at', async () => {
  // The empty key leaves only the caption to compare by. "SAMPLE" is not the caption of the
  // product, so the typed entry replaces it. The second call differs in case and has a blank at
  // the end, which the search ignores. In the third the caption is chosen already, and the empty
  // key in the answer proves that the old record came back, not the offered one.
  expect(await confirm('K1001', 'SAMPLE')).toEqual([product])
  expect(await confirm('k1001 ', 'SAMPLE')).toEqual([product])
  expect(await confirm('K1001', 'K1001')).toEqual([{ ...product, key: '' }])
})

it('shows countries in the language in use, and finds them by it', async () => {
  vi.stubGlobal('fetch', async (path: string) => new Response(readFileSync(`public/${path}`)))
  await loadLocalization({ languageCode: 'en', countryCode: 'US' })
  // France is left out on purpose: its caption has to stay as it is.
  setServerTranslationPacks([{ zh: '德国', en: 'Germany' }])
  const germany = { key: 'DE', value: 'DE|德国', filter: '' }
  const picker = new DictionaryPicker({
    dictionary: new DictionaryDefinition({ dict_name: 'DictCountry' }),
    itemProvider: () => [germany, { key: 'FR', value: 'FR|法国', filter: '' }],
  })
  expect(toShownCaptions('DictCountry', 'DE|德国;FR|法国')).toBe('Germany;法国')
  // The first text is found in the translated caption, the second in the value itself.
  for (const text of ['german', '德国']) {
    // This does not reject when a search fails: the picker keeps the error and empties its items,
    // which the next check would notice.
    await picker.searchDictionary(text)
    expect(picker.items).toEqual([germany])
  }
})
