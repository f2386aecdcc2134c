/*
 * Takes the app through whole journeys on a phone-sized touch screen, once as ios and once as
 * android. The `phone` fixture is started before a test body loads its first page. From then on
 * the tests drive both sides: they tap in the page, send events such as `SharedContent.received`
 * through `phone.tell`, and read back what reached the phone from `handedOver` and `openStreams`.
 * The sample server, `erp`, records requests, which shows what a sign-in really sent.
 */
import { readFileSync } from 'node:fs'
import { mergeTests, type Page } from '@playwright/test'
import { expect as baseExpect, signIn, test as app } from './app.ts'
import { dialogs } from './dialogs.ts'
import { test as gallery } from './gallery.ts'
import { Phone, type PhoneSystem } from './phone.ts'
import { touch } from './touch.ts'

// The bridge between two processes takes its time on a busy machine.
const expect = baseExpect.configure({ timeout: 20_000 })

/**
 * `system` is a plain default that a describe block overrides with `test.use`. `phone` depends on
 * it, so each test gets a phone of the right kind, with its own folder in the test's output.
 */
const test = mergeTests(app, gallery).extend<{ system: PhoneSystem; phone: Phone }>({
  system: 'ios',
  phone: async ({ page, system }, use, testInfo) => {
    const phone = new Phone(page, system, testInfo.outputPath('phone'))
    await phone.start()
    await use(phone)
  },
  // The port is known only once `erp` runs, so the list of servers is built from that fixture.
  servers: async ({ erp }, use) => use([{ name: 'Sample', host: '127.0.0.1', port: erp.port }]),
})
test.use({ viewport: { width: 375, height: 812 }, isMobile: true, hasTouch: true })
test.setTimeout(180_000)

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function startFirst(page: Page, address: string) {
  await page.goto(address)
  await button(page, '同意并开始使用').tap()
  await page.getByRole('button', { name: '操作简便' }).tap()
  await button(page, '开始使用').tap()
}

for (const system of ['ios', 'android'] as const) {
  test.describe(`on ${system}`, () => {
    // Without this override both rounds would run with the default, 'ios'.
    test.use({ system })

    test('a user copies the id, signs in, leaves a page and comes back', async ({
      page,
      phone,
      address,
      erp,
    }) => {
      await startFirst(page, address)
      await button(page, '设备绑定').tap()
      await page.getByText(`${system}-device`).tap()
      await expect(page.getByText('已复制')).toBeVisible()
      await page.goBack()
      await signIn(page)
      const profile = page.getByRole('tab', { name: '我的' })
      await profile.tap()
      await expect(page.getByText('沈嘉宁 | demo')).toBeVisible()
      // The whole recorded request is turned into text, so the check holds wherever in it the
      // device id travels.
      const login = erp.requests.find(({ path }) => path === 'login')
      expect(JSON.stringify(login)).toContain(`${system}-device`)

      await button(page, '设置').tap()
      await expect(page.getByText('退出登录')).toBeVisible()
      // Its edge is where the finger comes in only once it has slid in.
      const holder = page.locator('.page-holder').last()
      await expect.poll(() => holder.boundingBox()).toMatchObject({ x: 0 })
      // Each has its own way back.
      if (system === 'android') await phone.pressBack()
      else await touch(page, { x: 5, y: 400 }, { x: 205, y: 410 })
      await expect(page.getByText('退出登录')).toBeHidden()
      // The list is taken before the reload and must not be empty, or the comparison after it
      // would prove nothing.
      const left = phone.openStreams
      expect(left).not.toEqual([])
      await page.reload()
      await expect(profile).toBeVisible()
      // The reloaded page may have opened streams of its own, so only those from before the reload
      // have to be gone.
      expect(phone.openStreams.filter((stream) => left.includes(stream))).toEqual([])
    })

    test('other apps hand files over, and the icon has a menu', async ({
      page,
      phone,
      address,
    }) => {
      await startFirst(page, address)
      await signIn(page)
      // Quotes, a bar and a question mark are awkward in file names. The files are therefore
      // stored under their index, such as `cache/shared/1`, and the real name travels only in the
      // event.
      const names = ['样品.png', '报价 "A"|客户?.pdf', '安装.exe']
      const files = names.map((name, index) => ({ name, path: `cache/shared/${index}` }))
      for (const { name, path } of files) await phone.store(path, Buffer.from(name))
      await phone.tell('SharedContent.received', { files, missing: 1 })
      await expect(page.getByText('有 1 个文件无法读取')).toBeVisible()
      await expect(button(page, '新增产品')).toBeHidden()
      await button(page, '保存到文件库').tap()
      await page.getByRole('button', { name: '公司目录' }).tap()
      await page.getByText('自建目录').tap()
      await page.getByText('工作记录').tap()
      await page.getByRole('button', { name: '确定' }).tap()
      await expect(page.getByText('样品.png')).toBeHidden()
      await expect(page.getByText('安装.exe', { exact: true })).toBeVisible()
      await page.goBack()

      // If the text were put into the mail as markup, `<white>` would become a tag and vanish from
      // what is read below.
      const text = 'Please quote 500 mugs <white>\nand 200 plates'
      await phone.tell('SharedContent.received', { files: [], text })
      await expect(button(page, '保存到文件库')).toBeHidden()
      await expect(button(page, '新增产品')).toBeHidden()
      await button(page, '发送新邮件').tap()
      const mail = page.frameLocator('.mail-html-editor iframe').locator('#editor')
      await expect(mail).toContainText('Please quote 500 mugs <white>')
      await page.goBack()
      await expect(page.getByRole('tab', { name: '我的' })).toBeVisible()

      await phone.tell('AppShortcuts.click', { shortcutId: 'new_agenda' })
      await expect(page.getByRole('heading', { name: '新增日程' })).toBeVisible()
    })

    test('a file goes up, comes down and on to other apps', async ({ page, phone, gallery }) => {
      await page.goto(`${gallery}#attachments`)
      await button(page, 'Sign in, to upload').tap()
      await expect(page.getByText('signed in')).toBeVisible()
      await button(page, 'Add attachments').tap()
      // The wait begins before the tap and is awaited after it; otherwise the chooser could open
      // before anyone listens. An empty list then stands for a user who took no photo.
      const shooting = page.waitForEvent('filechooser')
      await button(page, 'Take photo').tap()
      await (await shooting).setFiles([])
      if (system === 'android') await page.getByText('no access to the camera').tap()
      await button(page, 'Add attachments').tap()
      const choosing = page.waitForEvent('filechooser')
      await button(page, 'Choose file').tap()
      const buffer = Buffer.alloc(1_500_000, 'a')
      await (await choosing).setFiles([{ name: '图纸.dwg', mimeType: '', buffer }])

      const sheet = dialogs(page, { name: '图纸.dwg' })
      await button(page, '图纸.dwg').tap()
      await sheet.getByRole('button', { name: '图纸.dwg' }).tap()
      // A function, so that each poll reads the list afresh. The names must also come in order:
      // opened first, then shared.
      const handedOver = () => phone.handedOver.map(([name]) => name)
      await expect.poll(handedOver).toEqual(['FileOpener.open'])
      await expect(sheet).toBeHidden()
      await button(page, '图纸.dwg').first().tap()
      await sheet.getByRole('button', { name: 'Share' }).tap()
      await expect.poll(handedOver).toEqual(['FileOpener.open', 'Share.share'])
      // The first entry is that of `FileOpener.open`; the default merely satisfies the types, as
      // the polls have already seen two entries. `filePath` has to be a file URL for the next line
      // to read it.
      const [[, { filePath }] = ['', Object()]] = phone.handedOver
      expect(readFileSync(new URL(filePath)).equals(buffer)).toBe(true)
    })
  })
}
