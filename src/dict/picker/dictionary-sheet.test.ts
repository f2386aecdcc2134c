// @vitest-environment jsdom
import { createApp, h } from 'vue'
import { expect, it, vi } from 'vitest'
import { DictionaryDefinition } from '../dictionary'
import { DictionaryPicker } from './dictionary-picker'
import DictionarySheet from './DictionarySheet.vue'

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
  input.value = typed
  input.dispatchEvent(new Event('input'))
  place.querySelector<HTMLElement>('.ok')?.click()
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled())
  app.unmount()
  return onClose.mock.lastCall?.[0]
}

it('takes the entry that is typed, and leaves a choice alone that is only looked at', async () => {
  expect(await confirm('K1001', 'SAMPLE')).toEqual([product])
  expect(await confirm('k1001 ', 'SAMPLE')).toEqual([product])
  expect(await confirm('K1001', 'K1001')).toEqual([{ ...product, key: '' }])
})
