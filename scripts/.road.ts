/*
 * Walks through the app in a browser set up as a phone, from the first page through onboarding and
 * sign-in to the tabs, and saves screenshots along the way. The page comes from the host, which is
 * given the port of the sample server, so both start before the browser does. Console messages,
 * page errors and failed requests are printed as they come.
 */
import { chromium, devices } from '/work/main/node_modules/@playwright/test/index.mjs'
import { startHost } from '/work/main/host/server.ts'
import { startSampleServer } from '/work/main/sample-server/server.ts'
const erp = await startSampleServer()
const host = await startHost({
  port: 0,
  root: '/work/main/dist',
  servers: [{ name: 'Sample', host: '127.0.0.1', port: erp.port }],
})
const browser = await chromium.launch({ executablePath: '/usr/bin/chromium' })
/**
 * The first argument sets the locale and the second the colour scheme: "en-US dark" replaces zh-CN
 * and light.
 */
const ctx = await browser.newContext({
  ...devices['iPhone 13'],
  defaultBrowserType: undefined,
  viewport: { width: 390, height: 844 },
  locale: process.argv[2] ?? 'zh-CN',
  colorScheme: (process.argv[3] ?? 'light') as 'light',
})
const page = await ctx.newPage()
page.on('console', (m) => console.log('console', m.type(), m.text().slice(0, 300)))
page.on('pageerror', (e) => console.log('PAGEERROR', e.stack))
page.on('requestfailed', (r) => console.log('FAILED', r.url()))
page.on('response', (r) => r.status() >= 400 && console.log(r.status(), r.url()))
let n = 0
/**
 * The counter rises before it is used and is padded to two digits, so the first picture is
 * 01-first.png and names sort in the order taken.
 */
const shot = async (name: string) => {
  await page.waitForTimeout(600)
  await page.screenshot({ path: `/tmp/shots/${String(++n).padStart(2, '0')}-${name}.png` })
}
await page.goto(`http://127.0.0.1:${host.port}`)
await shot('first')
await page
  .getByRole('button', { name: /同意并|^Agree/ })
  .click()
  .catch((e) => console.log(e.message.slice(0, 300)))
await shot('onboarding')
// nth counts from 0, so this clicks the second to the fourth dot.
for (const i of [1, 2, 3]) await page.locator('.dot').nth(i).click()
await shot('onboarding-last')
await page.locator('.foot > button').click()
await shot('login')
await page.locator('input').nth(0).fill('demo')
await page.locator('input').nth(1).fill('demo123')
await page
  .getByRole('checkbox')
  .check()
  .catch((e) => console.log(e.message.slice(0, 300)))
await page
  .getByRole('button', { name: /^(登录|登 录|Log in|Sign in)$/ })
  .click()
  .catch((e) => console.log(e.message.slice(0, 400)))
await shot('signing')
await page.waitForTimeout(1500)
await shot('home')
for (const t of [1, 2, 3]) {
  await page
    .getByRole('tab')
    .nth(t)
    .click()
    .catch(() => {})
  await shot('tab' + t)
}
await browser.close()
await host.close()
await erp.close()
process.exit(0)
