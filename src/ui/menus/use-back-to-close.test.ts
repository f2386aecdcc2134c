// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { createApp, effectScope, nextTick, ref } from 'vue'
import { shownKey } from '@/ui/page/use-returns'
import { backStack } from '@/ui/page-stack/back-stack'
import { useBackToClose } from './use-back-to-close'

test('back closes nothing in a tab that one does not see', async () => {
  const isShown = ref(true)
  const close = vi.fn()
  const app = createApp({}).provide(shownKey, () => isShown.value)
  app.runWithContext(() => effectScope().run(() => useBackToClose(() => true, close)))
  isShown.value = false
  // The watcher runs its cleanup, which takes the layer off the stack, only with the next flush.
  // Without this wait the layer would still be there and back would close it.
  await nextTick()
  backStack.back()
  expect(close).not.toHaveBeenCalled()
  isShown.value = true
  await nextTick()
  // Being shown again has put a new layer on the stack.
  backStack.back()
  expect(close).toHaveBeenCalledOnce()
})
