/*
 * Tries the mail screens in a gallery page on a phone-sized display, with a local mail server
 * behind them. One long test receives mails, writes an answer with formatting, a list, a picture,
 * a table and a split quotation, sends it, and reads it from the recipient's box. The caret and
 * the text pass from step to step, so moving one step changes where the next one types. What the
 * editor shows is checked on the way, and the HTML that arrived is checked at the end.
 */
import { startMailServer } from '../sample-server/mail/mail-server.ts'
import { readMail } from '../sample-server/mail/read-mail.ts'
import { dialogs } from './dialogs.ts'
import { expect, testWithServer as test } from './gallery.ts'

test.use({ hasTouch: true, isMobile: true, viewport: { width: 375, height: 740 } })

test('receives with progress, then writes an answer that a colleague gets', async ({
  page,
  gallery,
  erp,
}) => {
  const server = await startMailServer()
  erp.store.mail.server = server
  await page.goto(`${gallery}#mail`)

  // Without the pause the count could be gone before it is seen. The request is let go as soon as
  // the count has been read.
  const goOn = erp.hold('mail/save-uid')
  await page.getByRole('button', { name: 'Receive' }).tap()
  const status = page.locator('.receive-status')
  await expect(status).toContainText(/\d+ \/ \d+/, { timeout: 30_000 })
  goOn()
  await expect(status).toContainText('20 received', { timeout: 30_000 })
  // A tap on the result opens its details, and closing these puts the status away as well.
  await status.tap()
  await expect(dialogs(page).locator('p').first()).toContainText('received')
  await page.getByRole('button', { name: 'Close' }).tap()
  await expect(status).toBeHidden()

  await page.getByRole('button', { name: 'Write' }).tap()
  // Four letters are enough to bring up the suggestion, which is taken by a tap instead of typing
  // the address to its end.
  await page.getByLabel('To', { exact: true }).fill('buye')
  await page.getByRole('option', { name: 'buyer@example.com' }).tap()
  const body = page.frameLocator('.mail-html-editor iframe').locator('#editor')
  await expect(body).toContainText('Jenny Shen')
  // A line that is too long for the phone gets no higher than it was.
  const line = body.locator('img[height="4"]')
  // The picture is wider than the screen. When its width shrinks, its height has to shrink with
  // it, so it ends up below the 4 pixels it asks for.
  await expect.poll(async () => (await line.boundingBox())?.height).toBeLessThan(4)
  // Nor is a photo stretched, however its mail tells the width.
  for (const photo of await body.locator('img[height="500"]').all()) {
    expect((await photo.boundingBox())?.height).toBeLessThan(350)
  }
  await body.tap({ position: { x: 20, y: 12 } })
  // Nothing is selected yet, so this applies to what is typed next.
  await page.getByRole('button', { name: 'Bold' }).tap()
  await page.keyboard.type('Yes, gladly')
  await expect(page.getByRole('button', { name: 'Bold' })).toHaveAttribute('aria-pressed', 'true')
  // One Undo removes the whole phrase. The Redo below brings it back with the caret behind it,
  // where the exclamation mark goes later.
  await page.getByRole('button', { name: 'Undo' }).tap()
  await expect(body).not.toContainText('gladly')
  await page.getByRole('button', { name: 'Redo' }).tap()

  // A line becomes a list where it stands, and an empty entry ends it.
  await page.getByRole('button', { name: 'Bullet list' }).tap()
  await page.keyboard.type('!')
  await page.keyboard.press('Enter')
  await page.keyboard.type('soon')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Regards')
  await expect(body.locator('li')).toHaveText(['Yes, gladly!', 'soon'])

  // A picture from a web page comes with an address, too, which the mail must not depend on.
  await body.evaluate(async (editor) => {
    // Far wider than a mail should be, so the editor has to bring it down to 600.
    const canvas = Object.assign(document.createElement('canvas'), { width: 4000, height: 30 })
    const photo = await new Promise<Blob | null>((done) => canvas.toBlob(done))
    const clipboardData = new DataTransfer()
    // The clipboard offers both an address and the picture itself. The check below wants the
    // picture's own data in the mail.
    clipboardData.setData('text/html', '<img src="https://shop.example.com/a.png">')
    clipboardData.items.add(new File([photo ?? ''], 'a.png', { type: 'image/png' }))
    // An event made by a script inserts nothing by itself, so what appears is the editor's work.
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  })
  await expect(body.locator('img[src^="data:image/png"][width="600"]')).toHaveCount(1)

  // A spreadsheet keeps the lines of its tables in a style sheet.
  await body.evaluate((editor) => {
    const clipboardData = new DataTransfer()
    // The border hangs on a class, which would mean nothing to the recipient without the sheet. It
    // therefore has to be found on the cell in the mail that arrives.
    const sheet = '<style><!-- .xl65 { border: .5pt solid windowtext } --></style>'
    const row = '<tr><td class="xl65">3000</td><td class="xl65">12.50</td></tr>'
    clipboardData.setData('text/html', `${sheet}<table>${row}</table>`)
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  })
  // The caret has to stand behind the table after the paste, as these words are expected in a line
  // of their own there.
  await page.keyboard.type('per carton')

  // A new line in a quotation opens it.
  await body.evaluate((editor) => {
    const text = editor.querySelector('blockquote')?.firstChild
    // Offset 5 lies right behind 'First', so the quotation is cut into 'First' and ' line' with
    // all that follows.
    editor.ownerDocument.getSelection()?.collapse(text ?? null, 5)
    const line = { inputType: 'insertParagraph', bubbles: true, cancelable: true }
    editor.dispatchEvent(new InputEvent('beforeinput', line))
  })
  await page.keyboard.type('in between')
  await expect(body.locator('blockquote')).toHaveText(['First', ' linesecond line'])
  // One step takes back both the words and the cut, and the quotation is whole again.
  await page.getByRole('button', { name: 'Undo' }).tap()
  await expect(body.locator('blockquote')).toHaveText(['First linesecond line'])
  await page.getByRole('button', { name: 'Redo' }).tap()
  await expect(body.locator('blockquote')).toHaveText(['First', ' linesecond line'])

  await page.getByRole('button', { name: 'Send' }).tap()
  await expect(page.getByText('Sent', { exact: true })).toBeVisible({ timeout: 20_000 })
  // Opened after sending, so the last mail in the box is the answer.
  const box = await server.boxes.open('buyer@example.com', 'demo123')
  const { html } = await readMail(box?.at(-1)?.content ?? Buffer.alloc(0))
  expect(html).toMatch(/<div>(<[^<]*>)*<[^<]*bold[^<]*>Yes, gladly/)
  expect(html).toContain('in between')
  expect(html).toMatch(/border[^>]*solid[^>]*>12\.50/)
  expect(html).toMatch(/<\/table><div>[^<]*per carton/)
  // No event handler may travel on with the answer, and the title shows that no script has run
  // while it was written.
  expect(html).not.toContain('onerror')
  expect(await page.title()).not.toBe('run')
})
