/*
 * Drives the account pages on a touch screen, first the list of servers and then the way pages
 * open and close. The first test is one long chain: each step builds on the servers saved before
 * it, from a refused form through a new default to its deletion, and ends by signing in to the
 * preset server. The second counts the open pages after quick double taps and steps back.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app.ts'
import { dialogs } from './dialogs.ts'

test.use({ viewport: { width: 375, height: 740 }, isMobile: true, hasTouch: true })

const sheet = (page: Page) => dialogs(page, { name: '服务器' })
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const save = (page: Page) => page.getByRole('button', { name: '保存' }).last().tap()

async function openServerList(page: Page) {
  await page.getByRole('button', { name: '服务器设置' }).tap()
  await expect(sheet(page)).toBeVisible()
}

async function chooseFromMenu(page: Page, server: string, action: string) {
  const row = sheet(page).locator('.swipe-action-row').filter({ hasText: server })
  await row.getByRole('button', { name: '操作' }).tap()
  await page.getByRole('menuitem', { name: action }).tap()
}

test('server connections are added, copied, changed, chosen and deleted', async ({
  page,
  address,
  erp,
}) => {
  await openApp(page, address)
  await openServerList(page)
  await sheet(page).getByRole('button', { name: '新增' }).tap()

  // Three faults in one go: the name stays empty, the address is malformed and the port is no
  // integer. Each has to show its own message at once.
  await field(page, '服务器地址').fill('a.b')
  await field(page, '端口').fill('http')
  await save(page)
  for (const message of ['此项必填', '服务器地址格式不正确', '请输入整数']) {
    await expect(page.getByText(message)).toBeVisible()
  }

  // The preset server is called "Sample", so this name is refused only if letter case is ignored.
  await field(page, '服务器名称').fill('sample')
  await field(page, '服务器地址').fill('127.0.0.1')
  await field(page, '端口').fill(String(erp.port))
  await save(page)
  const alert = page.getByRole('alert')
  await expect(alert.filter({ hasText: '服务器名称已存在' })).toBeVisible()
  // The name is free now, but address and port are still those of the preset server, which is a
  // refusal of its own.
  await field(page, '服务器名称').fill('分公司')
  await save(page)
  await expect(alert.filter({ hasText: '已有相同地址和端口的服务器' })).toBeVisible()
  await field(page, '端口').fill('1')
  await field(page, '端口').press('Enter')
  await expect(field(page, '端口')).toBeHidden()

  // The default server is the one that sign-ins go to; the list is there again to choose it.
  await sheet(page).getByRole('button', { name: '分公司 127.0.0.1:1' }).tap()
  await expect(sheet(page)).toBeHidden()
  await signIn(page)
  // The failed connection shows that the sign-in went to port 1 and not to the preset server.
  await expect(alert.filter({ hasText: /连接/ })).toBeVisible()
  await alert.filter({ hasText: /连接/ }).tap()

  await openServerList(page)
  await expect(sheet(page).getByText('分公司 (默认)')).toBeVisible()
  await chooseFromMenu(page, '分公司', '复制')
  await expect(field(page, '端口')).toHaveValue('1')
  // A copy takes over the port, but not the mark of the default.
  await expect(page.getByRole('checkbox', { name: '默认' })).not.toBeChecked()
  await field(page, '服务器名称').fill('备用')
  await field(page, '端口').fill('2')
  await page.getByRole('checkbox', { name: '默认' }).press('Space')
  await save(page)

  // The reload shows that the list was stored. The script added by openApp runs again, but returns
  // early because settings exist.
  await page.reload()
  await openServerList(page)
  await expect(sheet(page).getByText('备用 (默认)')).toBeVisible()
  await chooseFromMenu(page, '备用', '编辑')
  await field(page, '服务器名称').fill('仓库')
  // Leaving without saving drops the new name; otherwise the next step would find no row with the
  // old one.
  await page.goBack()
  await openServerList(page)
  await chooseFromMenu(page, '备用', '删除')
  await page.getByRole('button', { name: '是', exact: true }).tap()
  await expect(sheet(page).getByText('备用')).toBeHidden()
  await page.goBack()
  await page.getByRole('button', { name: '设备绑定' }).tap()
  // The default server has been deleted, so device binding has none to turn to and says so.
  await expect(alert.filter({ hasText: '服务器' })).toBeVisible()
  await alert.filter({ hasText: '服务器' }).tap()

  await openServerList(page)
  await sheet(page).getByRole('button', { name: 'Sample' }).tap()
  await signIn(page)
  await expect(page.getByRole('tab', { name: '我的' })).toBeVisible()
})

test('pages take one tap at a time and give the focus back', async ({ page, address }) => {
  await openApp(page, address)
  await signIn(page)
  await page.getByRole('tab', { name: '我的' }).tap()
  const opened = page.locator('[data-page]')
  // Raw taps at a point skip Playwright's wait for an element to be ready, so the second lands
  // while the first is still taking effect.
  const tapTwice = async (x: number, y: number) => {
    await page.touchscreen.tap(x, y)
    await page.touchscreen.tap(x, y)
  }

  const box = await page.getByRole('button', { name: '设置' }).boundingBox()
  await tapTwice((box?.x ?? 0) + 20, (box?.y ?? 0) + 20)
  await expect(page.getByRole('heading', { name: '设置' })).toBeInViewport({ ratio: 1 })
  await expect(opened).toHaveCount(1)

  const language = page.getByRole('heading', { name: '语言' })
  await page.getByRole('button', { name: '切换语言' }).tap()
  await expect(language).toBeFocused()
  await page.goBack()
  await expect(page.getByRole('button', { name: '切换语言' })).toBeFocused()

  await page.getByRole('button', { name: '切换语言' }).tap()
  await expect(language).toBeInViewport({ ratio: 1 })
  // A trial click only waits until the button could be clicked, so the raw taps don't come while
  // the page still moves.
  await page.getByRole('button', { name: '返回' }).last().click({ trial: true })
  await tapTwice(26, 24)
  await expect(language).toBeHidden()
  // Two pages were open; the double tap may close just the upper one.
  await expect(opened).toHaveCount(1)

  // A web page that has moved on by itself has a history of its own.
  await page.goBack()
  await page.getByRole('button', { name: '关于岚栩' }).tap()
  const frame = page.frameLocator('iframe')
  await expect(frame.getByRole('heading', { name: '关于岚栩' })).toBeVisible()
  await frame.locator('body').evaluate(() => location.assign('help.html'))
  await expect(frame.getByRole('heading', { name: '使用帮助' })).toBeVisible()
  await page.getByRole('button', { name: '返回' }).tap()
  await page.getByRole('button', { name: '设置' }).tap()
  await expect(page.getByRole('heading', { name: '设置' })).toBeFocused()
  // An entry left in the history by the frame would use up this step, and the settings would stay
  // open.
  await page.goBack()
  await expect(opened).toHaveCount(0)
})
