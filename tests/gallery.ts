// The component gallery as a browser page; `npx vite build -c tests/gallery/vite.config.ts` builds it anew.
import { fileURLToPath } from 'node:url'
import { test as base } from '@playwright/test'
import { startHost } from '../host/server.ts'

/** `gallery`: its address; with "#menus" behind it, that section opens at once. */
export const test = base.extend<{ gallery: string }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads the names of what a fixture needs.
  gallery: async ({}, use) => {
    const root = fileURLToPath(new URL('../.cache/tests/gallery', import.meta.url))
    const host = await startHost({ port: 0, root })
    await use(`http://127.0.0.1:${host.port}`)
    await host.close()
  },
})

export { expect } from '@playwright/test'
