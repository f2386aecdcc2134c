// @vitest-environment jsdom
import { afterEach, expect, test } from 'vitest'
import { createApp, defineAsyncComponent } from 'vue'
import { backStack } from '@/ui/page-stack/back-stack'
import { pages } from '@/ui/page-stack/pages'
import DialogHost from './DialogHost.vue'
import { panels } from './panels'

pages.routes = { '/page': { page: () => Promise.resolve({ default: {} }) } }

const show = () => panels.show({ kind: 'sheet', component: {}, props: {}, options: {} })

/**
 * The page is loaded asynchronously, so a test may go on only once it is in `pages.open`; a panel
 * shown earlier would belong to the root screen.
 */
async function openPage() {
  void pages.push('/page')
  await expect.poll(() => pages.open.length).toBeGreaterThan(0)
}

// Pages go first, since `closeOrphans` compares with those still open. It spares panels of the
// root screen, so a test that opens such a panel has to close it itself.
afterEach(() => {
  pages.closeAll()
  panels.closeOrphans()
})

test('back closes the top panel without a result', async () => {
  const lower = show()
  const upper = show()
  backStack.back()
  expect(await upper).toBeUndefined()
  panels.top?.close('chosen')
  expect(await lower).toBe('chosen')
  expect(panels.open).toHaveLength(0)
})

// The panel's `pageId` is undefined, so it is the top one only while no page is open; the first
// back therefore takes the page.
test('a panel waits below a page that was opened later', async () => {
  const panel = show()
  await openPage()
  expect(panels.top).toBeUndefined()
  backStack.back()
  panels.top?.close('chosen')
  expect(await panel).toBe('chosen')
})

// The first back makes the guard open a panel. The second closes that panel with undefined, which
// is not "leave", so the page stays. Only the third round answers "leave".
test('back answers the question that a page asks before it closes', async () => {
  await openPage()
  const page = pages.open[0]
  if (!page) throw new Error('no page')
  page.guard = async () => (await show()) === 'leave'

  backStack.back()
  expect(panels.open).toHaveLength(1)
  backStack.back()
  await expect.poll(() => panels.open).toHaveLength(0)
  expect(pages.open).toHaveLength(1)

  // The guard's answer arrives asynchronously; the next back has to wait until this attempt is
  // over.
  await expect.poll(() => page.leaving).toBe(false)
  backStack.back()
  panels.top?.close('leave')
  await expect.poll(() => pages.open).toHaveLength(0)
})

test('a page takes its panels with it', async () => {
  await openPage()
  const panel = show()
  pages.closeAll()
  panels.closeOrphans()
  expect(await panel).toBeUndefined()
})

// The promise must still resolve, or its caller would wait forever, and the loading error reaches
// the app's handler exactly once.
test('a panel whose content does not come closes again', async () => {
  const app = createApp(DialogHost)
  const errors: unknown[] = []
  app.config.errorHandler = (error) => errors.push(error)
  app.mount(document.createElement('div'))
  const gone = new Error('gone')
  const component = defineAsyncComponent(() => Promise.reject(gone))
  expect(await panels.show({ kind: 'sheet', component, props: {}, options: {} })).toBeUndefined()
  expect(errors).toEqual([gone])
  app.unmount()
})
