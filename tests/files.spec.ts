/*
 * Takes a file through upload, search, move and handing over to a colleague, and then checks what
 * a user without rights is offered. Menus and sheets are sought in the whole page, rows and page
 * buttons in the front page alone. The sample server is used from behind as well: it is made to
 * hang, its list of requests is read, and it is called without the app.
 */
import type { Browser, Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app.ts'
import { dialogs } from './dialogs.ts'

const phone = { viewport: { width: 375, height: 740 }, isMobile: true, hasTouch: true }
test.use(phone)

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * The pages below stay in the document and may show the same file or button, so the last one is
 * taken.
 */
const front = (page: Page) => page.locator('[data-page]').last()
const row = (page: Page, name: string) =>
  front(page).getByRole('listitem').filter({ hasText: name })
const onTop = (page: Page, name: string) => front(page).getByRole('button', { name, exact: true })

/**
 * Starts from a fresh page, signs in and then switches from the recent files to the named box.
 */
async function openLibrary(page: Page, address: string, user: string, box: string) {
  await openApp(page, address)
  await signIn(page, user)
  await page.getByRole('tab', { name: '模块' }).tap()
  await button(page, '文件').tap()
  await button(page, '最近文件').tap()
  await page.getByText(box, { exact: true }).tap()
}

/**
 * A context of its own lets the colleague be signed in beside the first user. The templates turn
 * the rest arguments, which may be undefined for the compiler, into strings.
 */
async function openElsewhere(browser: Browser, ...[address, user, box]: string[]) {
  const context = await browser.newContext({ ...phone, locale: 'zh-CN' })
  const page = await context.newPage()
  await openLibrary(page, `${address}`, `${user}`, `${box}`)
  return page
}

test('a file is uploaded, found, moved and handed to a colleague', async ({
  page,
  browser,
  address,
  erp,
}) => {
  const name = '秋季报价.csv'
  // The line is repeated until three million bytes are full. Divided by 1024 twice this is 2.86,
  // which the list shows as 2.9 MB.
  const content = Buffer.alloc(3_000_000, 'LX-1001,6.85\n')
  await openLibrary(page, address, 'demo', '自建目录')
  await expect(row(page, '验货照片')).toBeVisible()
  // As one opens a directory on a desktop.
  await row(page, '工作记录').dblclick()
  await expect(row(page, '1 月小结.txt').first()).toBeVisible()

  // Each upload needs a directory in front that allows new files. The wait for the chooser begins
  // before the tap, so its event is not missed.
  const upload = async (fileName: string) => {
    await onTop(page, '新增').tap()
    await page.getByRole('menuitem', { name: '上传文件' }).tap()
    const choosing = page.waitForEvent('filechooser')
    await button(page, '选择文件').tap()
    await (await choosing).setFiles([{ name: fileName, mimeType: '', buffer: content }])
  }
  await upload('program.exe')
  const refusal = page.getByText('不允许上传此类型的文件：program.exe')
  await expect(refusal).toBeVisible()
  await refusal.tap()

  // Who ends an upload finds nothing of it.
  erp.disturb('/file/upload/1400', { hang: true })
  // The server does not answer this upload, which keeps it under way long enough to be cancelled.
  await upload(name)
  await button(page, '取消').last().tap()
  erp.disturb('/file/upload/1400')
  await expect(page.getByText('正在上传', { exact: false })).toBeHidden()
  // Checked before the next upload, which does add a file. At this point no request to add one may
  // have been made.
  expect(erp.requests.filter(({ path }) => path === 'file/add')).toHaveLength(0)
  await upload(name)
  await expect(row(page, name)).toContainText('2.9 MB')

  await onTop(page, '搜索').tap()
  await page.getByRole('textbox', { name: '文件名称' }).fill('秋季')
  await dialogs(page).getByRole('button', { name: '搜索' }).tap()
  // A search result names the directory too, so one can tell where the file lies.
  await expect(row(page, name)).toContainText(`工作记录/${name}`)
  await page.goBack()

  // After going back the focus must be where the search began. The menu is then opened with a key
  // instead of a tap.
  await expect(onTop(page, '搜索')).toBeFocused()
  await row(page, name).getByRole('button', { name: '操作' }).press('Enter')
  await button(page, '转移目录').tap()
  const sheet = dialogs(page, { name: '选择文件目录' })
  // The sheet opens at a place that takes no files, so confirming at once has to be refused. The
  // move succeeds after a directory has been chosen.
  await button(page, '确定').tap()
  await expect(page.getByText('不能在此处添加文件')).toBeVisible()
  await page.getByText('不能在此处添加文件').tap()
  await sheet.getByRole('button', { name: '公司目录' }).tap()
  await sheet.getByText('自建目录').tap()
  await sheet.getByText('验货照片').tap()
  await sheet.getByRole('button', { name: '确定' }).tap()
  await expect(row(page, name)).toBeHidden()
  await page.goBack()
  await row(page, '验货照片').tap()
  await row(page, name).tap()

  await onTop(page, '更多').tap()
  await page.getByRole('menuitem', { name: '分发' }).tap()
  await page.getByRole('searchbox').fill('林悦')
  await dialogs(page).getByText('林悦').last().tap()
  await button(page, '确定').tap()
  await expect(page.getByText('操作成功').last()).toBeVisible()
  await expect(row(page, name)).toBeHidden()

  const colleague = await openElsewhere(browser, address, 'linyue', '收件箱')
  await row(colleague, name).tap()
  const opening = colleague.waitForEvent('download')
  await onTop(colleague, name).tap()
  const copy = await (await opening).createReadStream()
  const pieces = await copy.toArray()
  // Compares every byte with what was uploaded, so a lost or doubled piece would show even if name
  // and size looked right.
  expect(Buffer.concat(pieces).equals(content)).toBe(true)
})

test('who may only look at files is offered nothing else, and refused by the server', async ({
  page,
  address,
  erp,
}) => {
  await openLibrary(page, address, 'hejia', '公司目录')
  await row(page, '单据模板').tap()
  // Waits for the directory to be drawn, as a missing button also counts as hidden on an empty
  // page.
  await expect(row(page, '装箱单.txt')).toBeVisible()
  await expect(onTop(page, '新增')).toBeHidden()
  await row(page, '装箱单.txt').tap()
  await onTop(page, '更多').tap()
  // A list of patterns asks for exactly these two entries in this order, so a further one would
  // fail the test.
  await expect(page.getByRole('menuitem')).toHaveText([/分享/, /备注/])

  // Goes past the app to the server itself, because a hidden button alone does not prevent a
  // request. Login is called with the empty token, the later calls with the one it returned.
  const post = async (path: string, data: object, token = '') => {
    const url = `http://127.0.0.1:${erp.port}/app/v1/${path}`
    return (await page.request.post(url, { data, headers: { token } })).json()
  }
  const user = { app_id: 'app', user_name: 'hejia', password: 'demo123' }
  const { token } = (await post('login', user)).result
  // The refusal stands in the err_code of the answer's body, which is why post returns the parsed
  // JSON.
  expect((await post('file/delete', { id: 1 }, token)).err_code).toBe(403)
  expect(
    (await post('file/distribute', { id: 2, guid: 'x', distribute_to: [] }, token)).err_code,
  ).toBe(403)
})
