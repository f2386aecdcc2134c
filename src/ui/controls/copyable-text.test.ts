// @vitest-environment jsdom
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { copyText } from '@/platform/clipboard'
import CopyableText from './CopyableText.vue'

// The mock's calls are not cleared between touches, so the later count includes the first one.
vi.mock('@/platform/clipboard', () => ({ copyText: vi.fn() }))

test('a long press copies and is no tap on what stands there', () => {
  const onClick = vi.fn()
  const place = document.createElement('div')
  const app = createApp(() => h(CopyableText, { text: 'SC-42' }, () => h('button', { onClick })))
  app.mount(place)
  // Nothing waits here: the length of the press lies in the time stamps alone, which an event does
  // not let one assign, hence `defineProperty`. With 600 the click must not reach the button; with
  // 100 it must, and the copy count stays at one.
  const touch = (duration: number) => {
    for (const [type, timeStamp] of Object.entries({
      pointerdown: 0,
      pointerup: duration,
      click: 0,
    })) {
      const event = Object.defineProperty(new Event(type, { bubbles: true }), 'timeStamp', {
        value: timeStamp,
      })
      place.querySelector('button')?.dispatchEvent(event)
    }
  }
  touch(600)
  expect(copyText).toHaveBeenCalledExactlyOnceWith('SC-42')
  expect(onClick).not.toHaveBeenCalled()
  touch(100)
  expect(copyText).toHaveBeenCalledOnce()
  expect(onClick).toHaveBeenCalledOnce()
  app.unmount()
})
