/*
 * Runs the chat as people use it on a phone: two users in two browser contexts, one user in a long
 * conversation, and one who searches. Where a second browser is not needed, the test speaks for
 * the other side by writing into the chat of the sample server, and reads there who has not yet
 * seen a message. Most helpers take the page as an argument, because the same steps are done for
 * either user.
 */
import type { Browser, Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app.ts'

const phone = { viewport: { width: 375, height: 740 }, isMobile: true, hasTouch: true }
test.use(phone)

async function openChat(page: Page, address: string, user: string) {
  await openApp(page, address)
  await signIn(page, user)
  await openChatTile(page)
}

/**
 * Stands apart from openChat because after a reload the user is still signed in and needs the tile
 * alone.
 */
async function openChatTile(page: Page) {
  await page.getByRole('tab', { name: '模块' }).tap()
  await page.getByRole('button', { name: '聊天' }).tap()
}

/**
 * A context of its own has its own storage, so a second user can be signed in while the first one
 * stays.
 */
async function openSecondChat(browser: Browser, address: string, user: string) {
  const context = await browser.newContext({ ...phone, locale: 'zh-CN' })
  const page = await context.newPage()
  await openChat(page, address, user)
  return page
}

/**
 * The last match is taken, as pages below the open one remain in the document and may list the
 * same name.
 */
const conversation = (page: Page, name: string) =>
  page
    .getByRole('listitem')
    .filter({ has: page.getByText(name, { exact: true }) })
    .last()
const message = (page: Page, text: string) =>
  page.getByRole('article').filter({ hasText: text }).last()

/**
 * Returns after the tap and does not wait for delivery, so callers have to check the outcome
 * themselves.
 */
async function send(page: Page, text: string) {
  await page.getByRole('textbox', { name: '消息' }).fill(text)
  await page.getByRole('button', { name: '发送' }).tap()
}

test('two users talk to each other', async ({ page, browser, address }) => {
  await openChat(page, address, 'demo')
  await conversation(page, '林悦').tap()
  await expect(page.getByRole('heading', { name: '林悦 (离线)' })).toBeVisible()

  // Signing in is what brings the other user online: the heading showed the offline note before
  // and must lose it now.
  const other = await openSecondChat(browser, address, 'linyue')
  await expect(page.getByRole('heading', { name: '林悦', exact: true })).toBeVisible()

  // Whoever looks at the list sees that there is something new.
  const markup = '<img src=x onerror="document.title=1">'
  await send(page, markup)
  await expect(conversation(other, '沈嘉宁')).toContainText(markup)
  await expect(other.getByRole('button', { name: '3 消息' })).toBeVisible()
  await conversation(other, '沈嘉宁').tap()
  await expect(message(other, markup)).toBeVisible()

  const input = page.getByRole('textbox', { name: '消息' })
  await input.fill('好的')
  // The caret now stands between the two characters, so both emojis must go in there and give
  // 好😎👍的, not be added at the end.
  await input.press('ArrowLeft')
  await page.getByRole('button', { name: '表情' }).tap()
  await page.getByRole('button', { name: '😎' }).tap()
  await page.getByRole('button', { name: '👍' }).tap()
  // Back closes the panel alone.
  await page.goBack()
  await expect(page.getByRole('button', { name: '👍' })).toHaveCount(0)
  await page.getByRole('button', { name: '发送' }).dblclick()
  await expect(message(other, '好😎👍的')).toBeVisible()
  await expect(page.getByRole('button', { name: '👍' })).toHaveCount(0)
  await expect(page.getByText('正在发送...')).toHaveCount(0)

  await other.getByRole('button', { name: '更多' }).last().tap()
  // The wait starts before the tap that opens the chooser, otherwise the event could pass unheard.
  const choosing = other.waitForEvent('filechooser')
  await other.getByRole('button', { name: '图片' }).last().tap()
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><path d="M0 0h8v8z"/></svg>'
  await (
    await choosing
  ).setFiles([
    { name: '一.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(svg) },
    { name: '二.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(svg) },
  ])
  const picture = page.getByRole('button', { name: '二.svg' })
  // The natural width is 0 until the image has loaded and 8 afterwards, so this tells a picture
  // that is drawn from a mere frame.
  await expect
    .poll(() => picture.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(8)
  await picture.tap()
  await page.getByRole('button', { name: '关闭' }).tap()

  // What was said is still there when the app starts anew.
  await page.reload()
  // The way there shows that others have written.
  await expect(page.getByRole('tab', { name: /模块\s*\d/ })).toBeVisible()
  await openChatTile(page)
  await expect(conversation(page, '林悦')).toContainText('[图片]')
  await conversation(page, '林悦').tap()
  await expect(page.getByRole('button', { name: '一.svg' })).toBeVisible()
  await expect(message(page, '好😎👍的')).toHaveCount(1)

  // Closing the page ends the other user's presence, and the heading must say so without a reload.
  await other.close()
  await expect(page.getByRole('heading', { name: '林悦 (离线)' })).toBeVisible()
})

test('a long conversation keeps its place, also when the server has gone and come back', async ({
  page,
  erp,
  address,
}) => {
  const { chat } = erp.store
  // Speaks as buyer directly in the store and returns the message, whose unreadBy set the test
  // reads later.
  const say = (text: string) =>
    chat.say('buyer', chat.conversationWith('buyer', { user_code: 'demo' }), text)
  const last = say('the 10,001st')
  await openChat(page, address, 'demo')
  await conversation(page, '周启明').tap()
  await expect(message(page, last.content)).toBeInViewport()

  const scroller = page.locator('.scroller').last()
  // The set size tells how long the list is as a whole, even if fewer items stand in the document.
  const size = async () =>
    Number(await scroller.getByRole('listitem').first().getAttribute('aria-setsize'))
  // Scrolls up in steps of 300 pixels until older messages have been loaded and the list counts at
  // least 60.
  while ((await size()) < 60) {
    await scroller.evaluate((list) => list.scrollBy(0, -300))
    await page.waitForTimeout(50)
  }
  await page.waitForTimeout(500)

  // Text and top edge of the messages between 100 and 600 pixels, well inside the 740 of the
  // screen. Rounding keeps fractions of a pixel from counting as a move.
  const places = () =>
    scroller
      .getByRole('article')
      .evaluateAll((articles) =>
        articles
          .map((article) => [article.textContent, Math.round(article.getBoundingClientRect().top)])
          .filter(([, top]) => Number(top) > 100 && Number(top) < 600),
      )
  const before = await places()
  const unnoticed = say('said while one reads old messages')
  await expect.poll(size).toBeGreaterThan(60)
  // The comparison is made once and not repeated, so the list gets time to settle with the new
  // message in it.
  await page.waitForTimeout(500)
  expect(await places()).toEqual(before)
  expect(unnoticed.unreadBy.has('demo')).toBe(true)

  // Whoever says something sees it, and what came before.
  await send(page, 'an answer')
  await expect(message(page, 'an answer')).toBeInViewport()
  await expect(message(page, 'said while')).toBeInViewport()
  await expect.poll(() => unnoticed.unreadBy.has('demo')).toBe(false)

  // Who looks at another page has read nothing.
  await page.getByRole('button', { name: '用户信息' }).tap()
  await expect(page.getByRole('heading', { name: '用户信息' })).toBeVisible()
  const unseen = say('said behind his back')
  // That something does not happen cannot be waited for, so the test allows a second and a half in
  // which a wrong reading would show.
  await page.waitForTimeout(1500)
  expect(unseen.unreadBy.has('demo')).toBe(true)
  await page.goBack()
  await expect.poll(() => unseen.unreadBy.has('demo')).toBe(false)

  await erp.close()
  say('said to nobody')
  // The app must have lost its connection before the next message is sent, as that one is meant to
  // fail.
  await expect.poll(() => chat.isOnline('demo')).toBe(false)
  await send(page, 'kept')
  // Tapping the failure note puts the unsent text back into the input, so nothing has to be typed
  // again.
  await page.getByRole('alert').filter({ hasText: '发送失败' }).tap()
  await expect(page.getByRole('textbox', { name: '消息' })).toHaveValue('kept')
  // The same port is needed, since the open page still turns to the address it started with. It
  // has to reconnect by itself, hence the longer timeout below.
  await erp.listen(erp.port, '127.0.0.1')
  await expect(message(page, 'said to nobody')).toBeVisible({ timeout: 15_000 })
})

test('colleagues, groups and old messages are found', async ({ page, address }) => {
  await openChat(page, address, 'demo')
  await page.getByRole('button', { name: '搜索' }).tap()
  await page.getByRole('searchbox').fill('随时可以装柜')
  await page.keyboard.press('Enter')
  await expect(conversation(page, '出运协调群')).toContainText('随时可以装柜')
  await conversation(page, '出运协调群').tap()
  await page.getByRole('button', { name: '群组信息' }).tap()
  await expect(page.getByText('每周四 17:00 前')).toBeVisible()
  await page.getByRole('button', { name: '查看群成员' }).tap()
  await page.getByRole('button', { name: '董莉' }).last().tap()
  await expect(page.getByRole('heading', { name: '董莉 (离线)' })).toBeVisible()
  // Four pages were opened from the search: the group, its information, its members and the chat
  // with one of them.
  for (let pages = 0; pages < 4; pages++) await page.goBack()

  await page.getByRole('button', { name: '通讯录' }).tap()
  // Blanks around the name and capital letters must make no difference.
  await page.getByRole('searchbox').fill(' XUHAN ')
  await page.getByRole('button', { name: '徐涵' }).tap()
  await page.getByRole('button', { name: '用户信息' }).tap()
  await expect(page.getByText('业务中心\\业务一部（欧洲）')).toBeVisible()
})
