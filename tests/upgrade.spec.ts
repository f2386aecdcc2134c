/*
 * Takes the app on a simulated Android phone through an update: the offer after signing in, two
 * cancelled downloads, a refused package, an accepted one, and putting the offer off. The test
 * steers the sample server through `erp` and the device through `phone`, which records the calls
 * handed over to it. The steps build on one another, and the count at the end covers every version
 * check since the start.
 */
import { expect, signIn, test as base } from './app.ts'
import { dialogs } from './dialogs.ts'
import { Phone } from './phone.ts'

// Only Android lets an app install packages.
const test = base.extend<{ phone: Phone }>({
  phone: async ({ page }, use, testInfo) => {
    const phone = new Phone(page, 'android', testInfo.outputPath('phone'))
    // The phone is started before the test gets it, and so before the app is loaded.
    await phone.start()
    await use(phone)
  },
})
test.use({ viewport: { width: 375, height: 812 }, isMobile: true, hasTouch: true })

test('a newer version is offered once, downloaded, and put off', async ({
  page,
  phone,
  address,
  erp,
}) => {
  erp.store.newestAppVersion = '2.0.0'
  const looks = () => erp.requests.filter(({ path }) => path === '/upgrade/check-version')
  const appPackage = [...erp.store.files.values()].find(({ name }) => name === 'erp.apk')
  const packagePath = `/file/download/0/${appPackage?.guid}`
  const installed = () => phone.handedOver.filter(([call]) => call === 'FileOpener.open')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const offer = dialogs(page, { name: /V2\.0\.0/ })

  await page.goto(address)
  await button('同意并开始使用').tap()
  await page.getByRole('button', { name: '操作简便' }).tap()
  await button('开始使用').tap()
  await signIn(page)
  // The app looks by itself once somebody has signed in.
  await expect(offer).toBeVisible()

  // A download that hangs leaves time to cancel it, once by the button and once by the phone's
  // back key. Either way the offer must remain and nothing may be opened.
  erp.disturb(packagePath, { hang: true })
  for (const cancel of [() => button('取消').tap(), () => phone.pressBack()]) {
    await button('立即更新').tap()
    await expect(button('取消')).toBeVisible()
    await cancel()
    await expect(button('取消')).toBeHidden()
  }
  await expect(offer).toBeVisible()
  expect(installed()).toEqual([])
  erp.disturb(packagePath)
  // The download works again, but the phone now rejects the package: the app has to say so and
  // open nothing.
  phone.trustsPackages = false
  await button('立即更新').tap()
  await page.getByText('该安装包不是由本应用的开发者发布').tap()
  expect(installed()).toEqual([])
  phone.trustsPackages = true
  await button('立即更新').tap()
  await expect
    .poll(installed)
    .toEqual([
      [
        'FileOpener.open',
        expect.objectContaining({ filePath: expect.stringMatching(/zarn_erp\.apk$/) }),
      ],
    ])

  await button('以后再说').tap()
  await expect(offer).toHaveCount(0)
  // Whoever asks is told again.
  await page.getByRole('tab', { name: '我的' }).tap()
  await button('设置').tap()
  await page.getByRole('button', { name: '检查更新' }).tap()
  await expect(offer).toBeVisible()
  await button('以后再说').tap()
  await expect(offer).toHaveCount(0)
  await page.reload()
  await expect(page.getByRole('tab', { name: '我的' })).toBeVisible()
  // The three checks are the one after signing in, the one asked for in the settings and the one
  // after the reload. Waiting for the third matters, since before it the offer would be absent in
  // any case.
  await expect.poll(() => looks().length, { timeout: 10_000 }).toBe(3)
  await expect(offer).toHaveCount(0)
})
