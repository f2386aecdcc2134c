/*
 * Follows agenda entries and messages through the app on a phone screen. An entry that one user
 * delegates has to turn up, with its reminder, for another user signed in beside him. The other
 * tests open a message from the home page or the message list and check that it then counts as
 * read. Each test gets a sample server of its own, so no test sees what another has read.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app.ts'

/**
 * Used for the tests' own page and again for the second user's context, so that both get the same
 * layout.
 */
const phone = { viewport: { width: 375, height: 740 }, isMobile: true, hasTouch: true }
test.use(phone)

async function openTile(page: Page, name: string) {
  await page.getByRole('tab', { name: '模块' }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
}

const field = (page: Page, name: string) => page.getByLabel(name, { exact: true })

test('a delegated entry reaches the other user and reminds him', async ({
  page,
  browser,
  address,
}) => {
  await openApp(page, address)
  await signIn(page)
  await openTile(page, '日程')
  await page.getByRole('button', { name: '新增日程' }).tap()
  await page.getByRole('button', { name: '保存' }).tap()
  // The first save is refused for want of a title, and the focus goes to the field that lacks it.
  await expect(field(page, '标题')).toBeFocused()
  await field(page, '标题').fill('Sample check')
  await field(page, '内容').tap()
  await page.getByRole('textbox', { name: '内容' }).fill('Compare with the sealed sample')
  await page.getByRole('button', { name: '确定' }).tap()
  await page.getByRole('switch', { name: '提醒' }).tap()
  await page.getByRole('textbox', { name: '提前' }).fill('30')
  await page.getByRole('switch', { name: '委派他人' }).tap()
  await field(page, '委派给').tap()
  await page.getByRole('checkbox', { name: '林悦' }).tap()
  await page.getByRole('button', { name: '确定' }).tap()
  await expect(page.getByRole('combobox', { name: '委派给' })).toHaveText('林悦')
  await page.getByRole('button', { name: '保存' }).tap()
  const entry = page.getByRole('button', { name: /Sample check/ })
  await expect(entry).toBeVisible()

  // A context has its own storage, so the second sign-in leaves the first user's session alone.
  const context = await browser.newContext({ ...phone, locale: 'zh-CN' })
  const other = await context.newPage()
  await openApp(other, address)
  await signIn(other, 'linyue')
  // It begins now, so the half hour before has passed.
  await other.getByRole('tab', { name: '消息' }).tap()
  await expect(other.getByText(/\d\d:\d\d Sample check/)).toBeVisible()
  await openTile(other, '日程')
  await other.getByRole('button', { name: /Sample check/ }).tap()
  await expect(field(other, '内容')).toContainText('Compare with the sealed sample')
})

test('the home page tells how many messages are left to read', async ({ page, address }) => {
  await openApp(page, address)
  await signIn(page)
  const tile = page.getByRole('button', { name: /未读消息/ })
  // The tile may show before its number does, and innerText below reads just once.
  await expect(tile).toContainText(/\d/)
  // parseInt takes the digits at the start and ignores the label after them; with 5 unread, the
  // last check expects 4.
  const before = Number.parseInt(await tile.innerText(), 10)
  await tile.tap()
  await expect(page.getByRole('heading', { name: '未读消息' })).toBeVisible()
  const message = page.getByRole('listitem').filter({ hasText: '合同待审批' }).last()
  await message.tap()
  await expect(page.getByRole('heading', { name: '消息详情' })).toBeVisible()
  await page.goBack()
  // The locator searches anew each time, so the message has to keep its place in the list after
  // being read.
  await expect(message.getByRole('img', { name: '未读' })).toHaveCount(0)
  await page.goBack()
  await expect(tile).toContainText(`${before - 1}`)
})

test('a message leads to its contract, is read then and can be found again', async ({
  page,
  address,
}) => {
  await openApp(page, address)
  await signIn(page)
  await page.getByRole('tab', { name: '消息' }).tap()
  const message = page.getByRole('listitem').filter({ hasText: '合同待审批' }).first()
  await expect(message.getByRole('img', { name: '未读' })).toBeVisible()
  // The number comes from the message itself and then serves to open the contract and to search.
  const number = /SC\d+/.exec(await message.innerText())?.[0] ?? ''
  await message.tap()
  await page.getByRole('button', { name: number, exact: true }).tap()
  await expect(page.getByRole('heading', { name: '销售合同明细' })).toBeVisible()
  await expect(page.getByText(number).last()).toBeVisible()
  // Two steps back: from the contract to the message, then to the list.
  await page.goBack()
  await page.goBack()
  await expect(message.getByRole('img', { name: '未读' })).toHaveCount(0)

  await page.getByRole('button', { name: '搜索' }).tap()
  await page.getByRole('combobox').fill(number)
  await page.keyboard.press('Enter')
  // The number belongs to one message, so the search reports a single hit.
  await expect(page.getByRole('status').filter({ hasText: '(1)' })).toBeVisible()
})
