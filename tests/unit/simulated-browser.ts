import { vi } from 'vitest'
import { builtinEnvironments } from 'vitest/runtime'

/**
 * Gives a test a browser's page after it has started the sample server, which could not have started in one, and which takes
 * none of its files.
 */
export async function simulateBrowser() {
  const { Blob, File, URL } = globalThis
  await builtinEnvironments.jsdom.setup(globalThis, {})
  const locks = { request: async () => {}, query: async () => ({}) }
  for (const [name, own] of Object.entries({ Blob, File, URL, navigator: { locks } })) {
    vi.stubGlobal(name, own)
  }
}
