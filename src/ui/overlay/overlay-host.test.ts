// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { overlay, showLoading, showWarningToast } from './index'
import OverlayHost from './OverlayHost.vue'

test('what is told of a cancelled job stays to be read', () => {
  // Cancelling puts a message in the place of the indicator, so whatever closes the job afterwards
  // must not close the message too.
  showLoading({ cancel: () => showWarningToast('may be done') })
  createApp(OverlayHost).mount(document.createElement('div'))
  document.querySelector('button')?.click()
  expect(overlay.content?.text).toBe('may be done')
})
