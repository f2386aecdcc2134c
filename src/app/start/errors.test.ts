// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { RequestError } from '@/core/requests'
import { files } from '@/platform/files'
import { overlay } from '@/ui/overlay'
import { listLogFiles } from '../../../tests/unit/log-files.ts'
import { catchErrors } from './errors'

test('errors that nobody caught end in the log files, and what a server refused is told', async () => {
  const places = ['a component', 'a timer', 'a promise']
  const [component, timer, promise] = places.map((place) => new Error(`in ${place}`))
  const app = createApp({
    render() {
      throw component
    },
  })
  // Must come before the mount, as the component throws in its first render.
  catchErrors(app)
  app.mount(document.createElement('div'))
  window.dispatchEvent(new ErrorEvent('error', { error: timer }))
  // The handler reads nothing but the reason, so a plain event with that field will do.
  const reject = (reason: unknown) =>
    window.dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason }))
  reject(promise)
  reject(new RequestError('Not in stock'))
  expect(overlay.content?.text).toBe('Not in stock')
  // The preload event has to come first: its listener puts the translated message into the error
  // and remembers the object, so the same object, rejected afterwards, is shown to the user
  // instead of logged.
  const gone = new Error('Unable to preload CSS for http://127.0.0.1/a.css')
  window.dispatchEvent(Object.assign(new Event('vite:preloadError'), { payload: gone }))
  reject(gone)
  expect(overlay.content?.text).toBe('common.load_failed_reload')

  // The handler doesn't wait for logMessage, so the files are read again until the lines are
  // there.
  await vi.waitFor(async () => {
    const logs = (await listLogFiles()).map(async (path) =>
      (await files.read('documents', path)).text(),
    )
    const text = (await Promise.all(logs)).join()
    for (const place of places) expect(text).toContain(`: Error: in ${place}\n`)
    // For a refusal by the server the handler returns before it logs anything.
    expect(text).not.toContain('stock')
  })
})
