// What all measurements in a browser need: one that is as slow as a phone, and the way into the app.
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, devices, type BrowserContext, type Locator, type Page } from '@playwright/test'

export const browser = await chromium.launch({ executablePath: process.env.CHROMIUM })

export const ms = (value: number) => `${Math.round(value)} ms`
export const median = (values: number[]) =>
  values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN
export const report = (what: string, value: string, aim = '') =>
  console.log(`${what.padEnd(52)} ${value.padStart(12)}  ${aim}`)

/** Waits until something shows. The browser driver's own waiting soon looks only twice a second. */
export async function seen(place: Locator) {
  const limit = Date.now() + 600_000
  while (!(await place.isVisible())) {
    if (Date.now() > limit) throw new Error(`${place} doesn't show`)
    await pause(20)
  }
}

/** Waits until nothing lies over it any more, either. */
export async function usable(place: Locator) {
  await seen(place)
  await place.click({ trial: true })
}

/** Runs the processor four times slower than this machine lets it. */
export async function openSlowPage() {
  const { viewport, deviceScaleFactor, isMobile, hasTouch } = devices['Pixel 7']
  const context = await browser.newContext({
    viewport,
    deviceScaleFactor,
    isMobile,
    hasTouch,
    locale: 'zh-CN',
  })
  const page = await context.newPage()
  const devtools = await context.newCDPSession(page)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  return { context, page, devtools }
}

export async function startApp(page: Page, port: number) {
  await page.addInitScript(() => {
    localStorage.setItem('CapacitorStorage.agreePrivacy', 'true')
    // A later start goes on with what the app has stored itself.
    localStorage['CapacitorStorage.settings.Repository'] ??= JSON.stringify({
      loadVersion: '1',
      locale: 'zh_CN',
      theme: 'light',
    })
  })
  await page.goto(`http://127.0.0.1:${port}`, { waitUntil: 'commit' })
}

export async function fillLogin(page: Page, user = 'demo') {
  await page.getByRole('textbox', { name: '用户名' }).fill(user)
  await page.getByRole('textbox', { name: '密码' }).fill('demo123')
  await page.getByRole('checkbox').check()
}

export const loginButton = (page: Page) => page.getByRole('button', { name: '登录', exact: true })

const onePixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** The sample server draws its pictures as SVG, which costs a browser far more than the photographs of a real one. */
export async function showPhotographs(context: BrowserContext) {
  const photograph = { contentType: 'image/png', body: Buffer.from(onePixel, 'base64') }
  await context.route('**/file/thumbnail**', (route) => route.fulfill(photograph))
}
