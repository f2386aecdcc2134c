// The component gallery as a browser page; `npx vite build -c tests/gallery/vite.config.ts` builds it anew.
import { fileURLToPath } from 'node:url'
import { test as base } from '@playwright/test'
import { startHost } from '../host/server.ts'
import { startSampleServer, type SampleServer } from '../sample-server/server.ts'
import type { PresetServer } from '../src/platform/preset-servers.ts'

/**
 * `gallery`: its address; with "#menus" behind it, that section opens at once. `servers`: what a section can sign in to.
 */
export const test = base.extend<{ servers: PresetServer[]; gallery: string }>({
  servers: [],
  gallery: async ({ servers }, use) => {
    const root = fileURLToPath(new URL('../.cache/tests/gallery', import.meta.url))
    const host = await startHost({ port: 0, root, servers })
    await use(`http://127.0.0.1:${host.port}`)
    await host.close()
  },
})

/** The same with a sample server of its own, for sections that need somebody signed in. */
export const testWithServer = test.extend<{ erp: SampleServer }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads the names of what a fixture needs.
  erp: async ({}, use) => {
    const erp = await startSampleServer()
    await use(erp)
    await erp.close()
  },
  servers: async ({ erp }, use) => use([{ name: 'Sample', host: '127.0.0.1', port: erp.port }]),
})

export { expect } from '@playwright/test'
