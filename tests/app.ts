// A browser page with the app, its own desktop host and its own sample server.
import { fileURLToPath } from 'node:url'
import { test as base, type Page } from '@playwright/test'
import { startHost } from '../host/server.ts'
import { startSampleServer, type SampleServer } from '../sample-server/server.ts'

interface Servers {
  /** The sample server that the app is preset to. */
  erp: SampleServer
  /** Address of the app. */
  address: string
}

export const test = base.extend<Servers>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads the names of what a fixture needs.
  erp: async ({}, use) => {
    const erp = await startSampleServer()
    await use(erp)
    await erp.close()
  },
  address: async ({ erp }, use) => {
    const host = await startHost({
      port: 0,
      root: fileURLToPath(new URL('../dist', import.meta.url)),
      servers: [{ name: 'Sample', host: '127.0.0.1', port: erp.port }],
    })
    await use(`http://127.0.0.1:${host.port}`)
    await host.close()
  },
})

export { expect } from '@playwright/test'

/** Opens the app as somebody who has agreed to the terms and seen the onboarding pages. */
export async function openApp(page: Page, address: string, settings: Record<string, unknown> = {}) {
  await page.addInitScript(
    (stored) => {
      if (localStorage.getItem('CapacitorStorage.settings.Repository')) return
      localStorage.setItem('CapacitorStorage.agreePrivacy', 'true')
      localStorage.setItem('CapacitorStorage.settings.Repository', JSON.stringify(stored))
    },
    { loadVersion: '1', locale: 'zh_CN', theme: 'light', ...settings },
  )
  await page.goto(address)
}

export async function signIn(page: Page, user = 'demo', password = 'demo123') {
  await page.getByRole('textbox', { name: /用户名|User name/ }).fill(user)
  await page.getByRole('textbox', { name: /密码|Password/ }).fill(password)
  await page.getByRole('checkbox').check()
  await page.getByRole('button', { name: /^(登录|Log in|Sign in)$/ }).click()
}
