/*
 * Follows two pieces of daily work through the app: a contact with a customer that is noted,
 * commented on and settled, and an order whose steps are completed. What one page saves is looked
 * up again on another page or by another user, so the tests depend on the order of their steps.
 * The first test also reaches into the records of the sample server, to let a reminder fall due at
 * once and to see what was stored.
 */
import type { Locator, Page } from '@playwright/test'
import { contactInfo } from '../sample-server/data/modules/contact-info.ts'
import { formatDateTime } from '../sample-server/texts.ts'
import { expect, openApp, signIn, test } from './app.ts'
import { dialogs } from './dialogs.ts'

const phone = { viewport: { width: 375, height: 740 }, isMobile: true, hasTouch: true }
test.use(phone)

const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
/**
 * Finds the row by its whole label, so a longer label that contains the name does not match.
 */
const field = (page: Page, name: string) =>
  top(page).locator('.field-row', { has: page.getByText(name, { exact: true }) })
const firstRow = (page: Page) => top(page).getByRole('listitem').first()

async function openTile(page: Page, name: string) {
  await page.getByRole('tab', { name: '模块' }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
}

/**
 * Works on the topmost page: opens its menu of operations and taps one in the sheet that appears.
 */
async function operate(page: Page, name: string) {
  await button(page, '操作').tap()
  await dialogs(page).getByRole('button', { name, exact: true }).tap()
}

/** Taps what opens a page, or closes the one it is on; the page that it leaves may have the same buttons. */
async function follow(target: Locator, pages: 1 | -1 = 1) {
  const open = target.page().locator('.page-holder')
  // The pages are counted once the target is there. From two open pages a tap must lead to three,
  // or to one with -1, before the test goes on; else the next tap could hit the page that is
  // leaving.
  await target.waitFor()
  const before = await open.count()
  await target.tap()
  await expect(open).toHaveCount(before + pages)
}

/**
 * Waits until the dialog is gone, so that the next tap reaches the page beneath it.
 */
async function write(page: Page, text: string) {
  await dialogs(page).getByRole('textbox').fill(text)
  await dialogs(page).getByRole('button', { name: '确定' }).tap()
  await expect(dialogs(page)).toHaveCount(0)
}

test('a contact is noted, commented on by a colleague, and settled from the home page', async ({
  page,
  browser,
  address,
  erp,
}) => {
  // Two people start the app, one after the other.
  test.slow()
  await openApp(page, address)
  await signIn(page, 'xuhan')
  await openTile(page, '客户')
  await follow(firstRow(page))
  await operate(page, '联系记录')
  await field(page, '联系内容').tap()
  await write(page, '下周寄出新样品')
  await field(page, '提醒时间').tap()
  // One press changes the first part of the proposed time. The result has to lie in the future,
  // which is checked further down.
  await dialogs(page).getByRole('spinbutton').first().press('ArrowDown')
  await dialogs(page).getByRole('button', { name: '确定' }).tap()
  await follow(button(page, '保存'), -1)
  await top(page).getByRole('tab', { name: '联系记录' }).tap()
  await expect(top(page).getByText('下周寄出新样品')).toBeVisible()

  const context = await browser.newContext({ ...phone, locale: 'zh-CN' })
  const colleague = await context.newPage()
  await openApp(colleague, address)
  await signIn(colleague, 'linyue')
  await openTile(colleague, '联系记录')
  await button(colleague, '搜索').tap()
  await top(colleague).getByRole('combobox').fill('新样品')
  await top(colleague).getByRole('combobox').press('Enter')
  await follow(top(colleague).getByText('下周寄出新样品'))
  await follow(button(colleague, '编辑'))
  await top(colleague).getByRole('tab', { name: '批注' }).tap()
  // The whole button must be in view, not just an edge of it.
  await expect(button(colleague, '新增批注')).toBeInViewport({ ratio: 1 })
  await button(colleague, '新增批注').tap()
  await write(colleague, '请附上价格表')
  await follow(button(colleague, '保存'), -1)
  await top(colleague).getByRole('tab', { name: '批注' }).tap()
  await expect(top(colleague).getByText('请附上价格表')).toBeVisible()
  await context.close()

  // The time has come.
  const records = erp.store.recordsOf(contactInfo)
  const contact = records.all.find(({ content }) => content === '下周寄出新样品') ?? {}
  // The times are compared as text, which needs a format of fixed width that begins with the year.
  expect(`${contact.remindtime}` > formatDateTime(Date.now())).toBe(true)
  // Instead of waiting for the reminder, the test moves it one second into the past. The spread
  // keeps the other values of the record, such as the new comment.
  records.put({ ...contact, remindtime: formatDateTime(Date.now() - 1000) })
  await page.goBack()
  await page.goBack()
  await page.getByRole('tab', { name: '工作台' }).tap()
  await page.getByRole('button', { name: /未读消息/ }).tap()
  await top(page)
    .getByText(/联系提醒/)
    .tap()
  await follow(button(page, `${contact.custname}`))
  await operate(page, '标为完成')
  await expect(page.getByText('操作成功')).toBeVisible()
  // The record is looked up again by its id, because contact still holds the values from before.
  // Types count here: 1 is a number and '0' a text.
  expect(records.find(Number(contact.id))).toMatchObject({ isfinished: 1, reminded: '0' })
  await page.goBack()
  await page.goBack()
  // A settled contact must also take its reminder out of the messages.
  await top(page)
    .getByText(/联系提醒/)
    .waitFor({ state: 'detached' })
})

test('an order is followed step by step until it is finished', async ({ page, address }) => {
  await openApp(page, address)
  await signIn(page, 'xuhan')
  await openTile(page, '大货跟单')
  // The number is read while the list is in front, to recognise the same order after saving.
  const order = (await firstRow(page).innerText()).match(/SC\d+/)?.[0] ?? ''
  await firstRow(page).tap()
  await top(page).getByRole('tab', { name: '跟单节点' }).tap()
  // The first row is now the first step in the tab, no longer the order.
  await firstRow(page).tap()
  await field(page, '完成日期').tap()
  await dialogs(page).getByRole('button', { name: '确定' }).tap()
  await page.goBack()
  await expect(firstRow(page)).toContainText(/完成日期: \d{4}/)
  // Going back from the step has left the date in the order's form. It is saved here, and the
  // order opened anew to see that it was kept.
  await button(page, '保存').tap()

  const row = top(page).getByRole('listitem').filter({ hasText: order })
  await row.tap()
  await top(page).getByRole('tab', { name: '跟单节点' }).tap()
  await expect(firstRow(page)).toContainText(/完成日期: \d{4}/)
  await page.goBack()

  // Several at once.
  await row.click({ button: 'right' })
  await top(page).getByRole('button', { name: '全选', exact: true }).tap()
  await button(page, '完成').last().tap()
  await expect(page.getByText('操作完成!')).toBeVisible()
  // A finished order leaves the list.
  await expect(row).toHaveCount(0)
})
