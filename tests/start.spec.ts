/*
 * Follows a session from the first start to sign-out, on a phone and on a tablet, in the real page
 * against the sample server. `openApp` and `signIn` bring most tests to the same starting point.
 * From there `erp.disturb` makes a named request fail until it is called again without a failure,
 * `erp.requests` shows what was really sent, and `erp.store` holds the server's tokens. Reloads, a
 * second tab and a shifted clock then show what outlasts them: sign-in, settings and unsaved
 * input.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app.ts'
import { dialogs } from './dialogs.ts'

/**
 * Names match by substring and without regard to case unless `exact` is set, so 'Me' could
 * otherwise hit other tabs.
 */
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true })

test.describe('on a phone', () => {
  test.use({ viewport: { width: 375, height: 812 }, isMobile: true, hasTouch: true })

  test('a new user agrees, reads the onboarding pages, signs in, comes back and signs out', async ({
    page,
    address,
    erp,
  }) => {
    await page.goto(address)
    const terms = dialogs(page)
    await expect(terms).toBeVisible()
    // Neither Escape nor the way back may get round the terms; only an answer closes them.
    await page.keyboard.press('Escape')
    await page.goBack()
    await expect(terms).toBeVisible()
    // The policy may be a real link or plain text in its brackets; either will do.
    await terms.getByRole('link', { name: '隐私政策' }).or(terms.getByText('《隐私政策》')).click()
    await expect(page.frameLocator('iframe').getByRole('heading').first()).toBeVisible()
    await page.goBack()
    await terms.getByRole('button', { name: '不同意' }).click()
    await terms.getByRole('button', { name: '重新阅读' }).click()
    await terms.getByRole('button', { name: '同意并开始使用' }).click()

    for (const name of ['模块齐全', '功能强大', '操作简便']) {
      await page.getByRole('button', { name }).click()
      // A heading can be in the document while its page is still out of sight, hence the check of
      // the viewport.
      await expect(page.getByRole('heading', { name })).toBeInViewport()
    }
    await page.getByRole('button', { name: '开始使用' }).click()

    await page.getByRole('button', { name: '登录' }).click()
    const complaint = page.getByRole('alert').filter({ hasText: '协议' })
    await expect(complaint).toBeVisible()
    // The complaint is already on screen here, so a request sent in spite of it would most likely
    // have been recorded.
    expect(erp.requests.filter(({ path }) => path === 'login')).toHaveLength(0)
    await signIn(page)
    for (const name of ['工作台', '模块', '消息', '我的'])
      await expect(tab(page, name)).toBeVisible()
    // The short limit demands that the complaint goes with the sign-in instead of lingering until
    // it runs out.
    await expect(complaint).toBeHidden({ timeout: 500 })

    await page.reload()
    await tab(page, '我的').click()
    await expect(page.getByText('沈嘉宁 | demo')).toBeVisible()

    await page.getByRole('button', { name: '设置' }).click()
    await page.getByText('退出登录').click()
    await expect(page.getByRole('textbox', { name: '用户名' })).toHaveValue('')
    // A second reload shows that the sign-out itself was kept, not just displayed.
    await page.reload()
    await expect(page.getByRole('button', { name: '登录' })).toBeVisible()
  })

  test('a sign-out holds in the other tabs, where the user goes on with his password', async ({
    context,
    page,
    address,
  }) => {
    await openApp(page, address)
    await signIn(page)
    // Meanwhile the sample company makes up its data; another tab waits 3 seconds for a connection.
    await expect(page.getByRole('button', { name: '部门例会' })).toBeVisible()
    // A page of the same context shares its storage, so the second tab starts signed in without a
    // login of its own.
    const other = await context.newPage()
    await other.goto(address)
    await tab(other, '模块').click()
    await other.getByRole('button', { name: '日程', exact: true }).click()
    await other.getByRole('button', { name: '新增日程' }).click()
    // Looked up anew at each use, so after the question for the password it can show whether the
    // form is still there with its input.
    const title = other.getByLabel('标题', { exact: true })
    await title.fill('Sample check')
    await other.getByLabel('内容', { exact: true }).click()
    await other.getByRole('textbox', { name: '内容' }).fill('Compare with the sealed sample')
    await other.getByRole('button', { name: '确定' }).click()

    await page.bringToFront()
    await tab(page, '我的').click()
    await page.getByRole('button', { name: '设置' }).click()
    await page.getByText('退出登录').click()
    // The question names demo, the user of this tab, whoever signs in elsewhere in the meantime.
    const question = dialogs(other).filter({ hasText: '请输入 demo 的密码' })
    await expect(question).toBeVisible()
    await signIn(page, 'xuhan')
    await expect(tab(page, '我的')).toBeVisible()
    await other.bringToFront()
    // The colleague's sign-in in the first tab must not answer the question here or turn this tab
    // into his.
    await expect(question).toBeVisible()

    await question.getByRole('textbox', { name: '密码' }).fill('demo123')
    await question.getByRole('textbox', { name: '密码' }).press('Enter')
    await expect(question).toBeHidden()
    await expect(title).toHaveValue('Sample check')
    await other.getByRole('button', { name: '保存' }).click()
    await expect(other.getByRole('button', { name: /Sample check/ })).toBeVisible()
    // The colleague goes on, too, and after a reload as himself.
    await page.bringToFront()
    await page.reload()
    await tab(page, '我的').click()
    await expect(page.getByText('| xuhan')).toBeVisible()
    // Both users now have a session in one browser, so the reload has to pick that of xuhan
    // without asking for a password.
    await expect(dialogs(page)).toHaveCount(0)
  })

  test('nothing readable of the session stays behind in the browser', async ({
    page,
    address,
    erp,
  }) => {
    const lines: string[] = []
    // Listening starts before the app opens, so that messages from its start are caught too.
    page.on('console', (message) => lines.push(message.text()))
    await openApp(page, address)
    await signIn(page)
    await expect(tab(page, '我的')).toBeVisible()
    const tokens = erp.store.tokens
    // With no tokens the loop below would check nothing and still pass.
    expect(tokens.length).toBeGreaterThan(0)
    const stored = await page.evaluate(async () => {
      const texts = [JSON.stringify({ ...localStorage })]
      // The database removes files of its own meanwhile; one that has gone holds nothing.
      const read = async (file: FileSystemFileHandle) => {
        try {
          return await (await file.getFile()).text()
        } catch (error) {
          // Only a file that has vanished counts as empty. Any other error ends the test, since a
          // file that could not be read might hold a token.
          if ((error as DOMException).name === 'NotFoundError') return ''
          throw error
        }
      }
      // Goes down into every folder, because the browser's private file system offers no flat list
      // of its files.
      const walk = async (folder: FileSystemDirectoryHandle) => {
        for await (const entry of folder.values()) {
          if (entry.kind === 'directory') await walk(entry as FileSystemDirectoryHandle)
          else texts.push(await read(entry as FileSystemFileHandle))
        }
      }
      await walk(await navigator.storage.getDirectory())
      return texts
    })
    // Proof that the search reached the app's data; without it, finding no token would mean
    // nothing.
    expect(stored.join('')).toContain('demo')
    for (const token of tokens) {
      expect(stored.join('')).not.toContain(token)
      expect(lines.join('')).not.toContain(token)
    }
    expect(lines.join('')).not.toContain('demo123')
  })

  test('a server that fails is named once, and what was typed stays', async ({
    page,
    address,
    erp,
  }) => {
    // The clock has to be in place before the app loads, so that its time limits run on it and can
    // be skipped later.
    await page.clock.install()
    await openApp(page, address)
    const logins = () => erp.requests.filter(({ path }) => path === 'login')
    // An error status, an answer with status 200 whose JSON breaks off, and no answer at all. For
    // the broken one any text will do as a message.
    const failures = [
      [{ status: 500, body: 'out of order' }, /500/],
      [{ status: 200, body: '{"err_code": 0, "res' }, /./],
      [{ hang: true }, /超时/],
    ] as const
    for (const [failure, message] of failures) {
      erp.disturb('login', failure)
      const before = logins().length
      await signIn(page)
      // Exactly one request more: a failed sign-in is not sent again on its own.
      await expect.poll(() => logins().length).toBe(before + 1)
      // As long as an answer may take.
      if ('hang' in failure) await page.clock.fastForward(60_000)
      const toast = page.getByRole('alert').filter({ hasText: message })
      await expect(toast).toBeVisible()
      await expect(page.getByRole('textbox', { name: '密码' })).toHaveValue('demo123')
      // The message is cleared away in each round, as the pattern of the second one would match
      // any that was left over.
      await toast.click()
      await expect(toast).toBeHidden()
    }
    erp.disturb('login')
    // More than three tries within a minute are refused before anything is sent.
    await page.clock.setSystemTime(Date.now() + 120_000)
    await signIn(page)
    await expect(tab(page, '我的')).toBeVisible()
  })

  test('a server that has forgotten the sign-in costs the user a password, not his work', async ({
    page,
    address,
    erp,
  }) => {
    await openApp(page, address)
    await signIn(page)
    await tab(page, '我的').tap()
    await page.getByRole('button', { name: '意见反馈' }).tap()
    await page.getByRole('textbox').fill('没有丢')
    // Only the server forgets; the page still believes it is signed in until a request is turned
    // down.
    erp.store.forgetTokens()
    // A request in the background may have brought the question for the password already.
    await page.getByRole('button', { name: '提交' }).dispatchEvent('click')
    const sheet = dialogs(page)
    await sheet.getByRole('textbox').fill('wrong')
    await sheet.getByRole('button', { name: '登录' }).tap()
    await expect(page.getByRole('alert').filter({ hasText: '密码' })).toBeVisible()
    await sheet.getByRole('textbox').fill('demo123')
    await sheet.getByRole('button', { name: '登录' }).tap()
    await expect(dialogs(page)).toHaveCount(0)
    // The form has closed by itself, so the feedback went out after the sign-in without a second
    // press.
    await expect(page.getByRole('textbox')).toHaveCount(0)
    const sent = erp.requests.filter(({ path }) => path === 'system/feedback')
    // The attempt with the forgotten token may have been recorded as well, so the last one counts.
    expect(sent.at(-1)?.body).toMatchObject({ content: '没有丢' })
  })

  test('a page that stays open for days takes up what is new when its user comes back', async ({
    page,
    address,
  }) => {
    await openApp(page, address)
    await signIn(page)
    await tab(page, '我的').tap()
    const comeBack = () =>
      page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    // The mark lives in the document and is lost with a reload, which is how a fresh page is told
    // from the old one.
    const isAsBefore = () => page.evaluate(() => document.body.dataset.mark === 'before')
    await page.evaluate(() => (document.body.dataset.mark = 'before'))
    await page.clock.setSystemTime(Date.now() + 24 * 3_600_000)

    await page.getByRole('button', { name: '意见反馈' }).tap()
    await page.getByRole('textbox').fill('没有丢')
    await comeBack()
    // Nothing is supposed to happen, so there is no event to wait for; the pause gives an unwanted
    // reload time to show.
    await page.waitForTimeout(3000)
    await expect(page.getByRole('textbox')).toHaveValue('没有丢')
    expect(await isAsBefore()).toBe(true)

    await page.getByRole('textbox').fill('')
    await page.goBack()
    await expect(page.getByRole('textbox')).toHaveCount(0)
    await comeBack()
    // While the page reloads, the evaluation can fail. That counts as "still the old page", so the
    // poll goes on until the new one answers.
    await expect.poll(() => isAsBefore().catch(() => true)).toBe(false)
    await expect(tab(page, '我的')).toBeVisible()
  })

  test('a start that goes wrong leads to the login page, and the session outlives it', async ({
    page,
    address,
    erp,
  }) => {
    await openApp(page, address)
    await signIn(page)
    await expect(tab(page, '我的')).toBeVisible()

    // Set before the reload, so that the check of the session at the start gets no answer.
    erp.disturb('login-check', { hang: true })
    await page.reload()
    const toast = page.getByRole('alert').filter({ hasText: '超时' })
    await expect(toast).toBeVisible()
    await expect(page.getByRole('textbox', { name: '用户名' })).toHaveValue('')
    erp.disturb('login-check')
    // No password is entered again: the retry has to find the session that the failed start left
    // alone.
    await page.getByRole('button', { name: '点击重试' }).tap()
    await expect(tab(page, '我的')).toBeVisible()

    // The database, which serves where the settings are lost, is written behind the first page.
    await page.waitForLoadState('networkidle')
    await page.waitForTimeout(2000)
    // JSON that breaks off in the middle, as after an interrupted write.
    await page.evaluate(() =>
      localStorage.setItem('CapacitorStorage.settings.Repository', '{"theme":"li'),
    )
    await page.reload()
    // The onboarding pages are back because the settings are lost, but they lead straight to the
    // tabs, not to the login page.
    await page.getByRole('button', { name: '操作简便' }).click()
    await page.getByRole('button', { name: '开始使用' }).click()
    await expect(tab(page, '我的')).toBeVisible()
  })
})

test.describe('on a tablet', () => {
  test.use({ viewport: { width: 1024, height: 768 }, hasTouch: true, locale: 'en-US' })

  test('language and theme change at once and last', async ({ page, address }) => {
    await openApp(page, address, { locale: 'en_US' })
    await signIn(page)
    await tab(page, 'Me').click()
    await page.getByRole('button', { name: 'Settings' }).click()
    await page.getByRole('button', { name: 'Theme' }).click()
    await page.getByText('Dark', { exact: true }).click()
    await expect(page.locator('html')).toHaveAttribute('data-theme', 'dark')
    await page.goBack()
    await page.getByRole('button', { name: 'Language' }).click()
    // The language may be listed under either name, and `first` settles it where both match.
    await page.getByText('简体中文').or(page.getByText('中文')).first().click()
    await dialogs(page).getByRole('button').last().click()
    // It is enough that the word is in the document; it need not be on the visible page.
    await expect(page.getByText('主题').first()).toBeAttached()
    await page.reload()
    await expect(tab(page, '工作台')).toBeVisible()
    // The theme was set before the language, so this also shows that the second change did not
    // undo the first.
    await expect(page.locator('html')).toHaveAttribute('data-theme', 'dark')
    await expect(page.locator('html')).toHaveAttribute('lang', /^zh/)
  })
})
