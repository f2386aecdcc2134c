/*
 * Checks that a connection which stands only after `openStream` has given up, by timeout or by
 * cancel, is closed and not left open.
 */
import { expect, test, vi } from 'vitest'
import { installStreamOpener, openStream, type ByteStream } from './index'

test.each([
  ['late', { timeout: 20, cancelAfter: 5000 }, 'timeout'],
  ['after a cancel', { timeout: 5000, cancelAfter: 20 }, 'closed'],
])('a connection that stands %s is closed again', async (_, { timeout, cancelAfter }, kind) => {
  // Keeps the opener's `resolve`, so the test decides when the connection stands: after the
  // rejection.
  let connect = (_stream: ByteStream) => {}
  installStreamOpener(() => new Promise((resolve) => (connect = resolve)))
  const signal = AbortSignal.timeout(cancelAfter)
  const opening = openStream({ host: 'slow.example', port: 80, timeout, signal })
  await expect(opening).rejects.toMatchObject({ kind })

  const close = vi.fn()
  connect({ read: vi.fn(), write: vi.fn(), startTls: vi.fn(), close })
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
})
