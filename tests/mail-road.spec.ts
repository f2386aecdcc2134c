/*
 * Plays whole mail conversations on a phone-sized screen, with real browser taps at one end and a
 * local mail server at the other. The tests that fetch or send mail put their server into the
 * app's store before they sign in, then look both at the page and at what has arrived in a box or
 * lies in the store. Small helpers find their way: they look into the page opened last, into the
 * frame that holds a mail or its editor, or into the dialogs. Within a test the steps build on one
 * another, since text, recipients and folders carry over from one to the next.
 */
import type { Browser, Page } from '@playwright/test'
import MailComposer from 'nodemailer/lib/mail-composer'
import { customers } from '../sample-server/data/customers.ts'
import { users, type User } from '../sample-server/data/users.ts'
import { startMailServer } from '../sample-server/mail/mail-server.ts'
import { readMail } from '../sample-server/mail/read-mail.ts'
import { expect, openApp, signIn, test } from './app.ts'
import { dialogs } from './dialogs.ts'
import { touch } from './touch.ts'

/**
 * Used for the test's own page and again in newPage, so that a second user holds the same kind of
 * phone as the first.
 */
const phone = { hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } }
/** A tap would miss what stands in a frame that still slides in. */
const still = { reducedMotion: 'reduce' } as const
// The timeout bounds a single tap or fill, so a button that never turns up fails after 30 seconds
// with its own name in the message.
test.use({ ...phone, contextOptions: still, actionTimeout: 30_000 })
// Called outside a test, this triples the time limit for the tests of the file.
test.slow()

/**
 * The mail has to come from a contact of a customer that linyue owns, because linyue is the one
 * who signs in and answers it.
 */
const customer = customers(400).find(({ owner }) => owner === 'linyue')
const buyer = customer?.contacts[0] ?? { name: '', email: '' }
/**
 * Serves both mails, once as an attachment with a cid and once inside a data URL. Its own width is
 * 1, while the tags ask for 120, so a natural width of 1 proves that the picture was loaded and
 * not just given its space.
 */
const redDot = 'R0lGODlhAQABAIAAAP8AAAAAACwAAAAAAQABAAACAkQBADs='

/** What a customer has written just now, with a picture, an attachment and a trap. */
const inquiry = (to: string) =>
  new MailComposer({
    from: { name: buyer.name, address: buyer.email },
    to,
    subject: 'Blue mugs for the spring',
    html: `<p style="min-height: 100vh">Please quote 3,000 pieces.</p><img src="cid:dot" width="120" height="80" alt="mug">
      <script>document.title = 'run'</script><img src="http://127.0.0.2:9/seen.gif" alt="">
      <a href="https://trap.example.net">www.bank.example.com</a>`,
    attachments: [
      { filename: 'dot.gif', cid: 'dot', content: Buffer.from(redDot, 'base64') },
      { filename: 'Mug list.csv', content: 'blue,3000' },
    ],
  })
    .compile()
    .build()

/** A mail with a style sheet for a whole page, and a table that is too wide for a phone. */
const redInquiry = () =>
  new MailComposer({
    from: 'linyue@example.com',
    to: 'linyue@example.com',
    subject: 'Red letters',
    html: `<style>:root{color-scheme:light dark} body{font-size:30px} td{color:#cc0000}
      @media (prefers-color-scheme:dark){td{color:white !important}}</style><table><tr>
      ${'<td style="background:#ffe08a">Description</td><td><span>12500</span></td>'.repeat(4)}</tr></table>
      <img src="data:image/gif;base64,${redDot}" width="120" height="80">
      <p style="color:#333333 !important">Best regards</p><div>Your warehouse</div>`,
  })
    .compile()
    .build()

/**
 * Takes the last holder in document order, so a page that still lies beneath the current one isn't
 * searched. Like the other locators it is looked up anew at every use and follows the navigation.
 */
const top = (page: Page) => page.locator('.page-holder').last()
/**
 * Finds part of a text and ignores case, so 'Blue mugs' also fits a row with 'RE: Blue mugs'.
 */
const mails = (page: Page, text: string) => top(page).locator('.mail-row', { hasText: text })
/**
 * A mail that is read and one that is written both stand in a frame, so the same helper serves for
 * both. Fields such as To and Subject lie outside it and are sought on the page.
 */
const body = (page: Page) => top(page).frameLocator('iframe').locator('body')
/**
 * A string has to be the whole name, while a pattern may fit a part, as /Attachments: 1/ does.
 * Where several buttons fit, the last one is tapped.
 */
const tap = (page: Page, name: string | RegExp) =>
  top(page)
    .getByRole('button', { name, exact: typeof name === 'string' })
    .last()
    .tap()
/**
 * Unlike tap, this doesn't settle for the last match: two fitting buttons in the dialogs make it
 * fail.
 */
const choose = (page: Page, name: string | RegExp) =>
  dialogs(page)
    .getByRole('button', { name, exact: typeof name === 'string' })
    .tap()

/**
 * The locale matters, since the helpers find buttons by their English names. With the theme
 * 'system' the emulated colour scheme decides, which the default 'light' leaves out of account. It
 * returns once a row is visible, so callers can use the list at once.
 */
async function openMail(page: Page, address: string, user: string, theme = 'light') {
  await openApp(page, address, { locale: 'en_US', theme })
  await signIn(page, user)
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Mail', exact: true }).tap()
  await expect(top(page).locator('.mail-row').first()).toBeVisible()
}

/**
 * Returns without waiting for a result, for tests that hold the requests back or expect a refusal.
 */
async function startReceiving(page: Page) {
  await tap(page, 'All folders')
  await choose(page, /^All accounts/)
  await choose(page, 'Receive all')
}

/**
 * Waits for a count such as 3 / 20 first and for the end afterwards, which gets 60 seconds because
 * the mails are really fetched in between.
 */
async function receive(page: Page) {
  await startReceiving(page)
  await expect(page.locator('.receive-status')).toContainText(/\d+ \/ \d+/)
  await expect(page.locator('.receive-status')).toContainText('Done', { timeout: 60_000 })
}

/**
 * Takes a pattern because a string would have to be the whole name of the button; /^Drafts/ also
 * fits when more follows the word.
 */
async function openBox(page: Page, name: RegExp) {
  await tap(page, 'All folders')
  await choose(page, name)
}

/**
 * Opens the menu of the first fitting row without a swipe, by clicking the row's own button from a
 * script.
 */
async function operate(page: Page, mail: string, action: string) {
  await mails(page, mail)
    .first()
    .evaluate((row) => {
      // The buttons belong to the element around the row, not to the row itself. If there is no
      // such element nothing is clicked, and the choice below fails for want of a dialog.
      row
        .closest<HTMLElement>('.swipe-action-row')
        ?.querySelectorAll('button')
        .forEach((button) => {
          // A click from a script reaches the button even while it is out of sight, where a tap
          // would wait for it to show.
          if (button.textContent?.trim() === 'Actions') button.click()
        })
    })
  await choose(page, action)
}

/**
 * A context of its own has its own storage, so another user can sign in while the first stays
 * signed in. Tests that need a second window of the same user open it with
 * page.context().newPage() instead.
 */
const newPage = async (browser: Browser) =>
  (await browser.newContext({ ...phone, ...still })).newPage()

test('a salesperson answers a customer, a colleague finds it, and the manager does his part', async ({
  page,
  browser,
  address,
  erp,
}) => {
  const server = await startMailServer()
  // This has to come before the app receives anything, since the store tells it which mail server
  // to use.
  erp.store.mail.server = server
  await server.boxes.open('linyue@example.com', 'demo123')
  await server.boxes.deliver('linyue@example.com', await inquiry('linyue@example.com'))
  // Gathers the addresses instead of failing inside the handler, so the comparison further down
  // names whatever was requested. Aborted requests are counted too. The route has to stand before
  // the mail is opened.
  const foreign: string[] = []
  await page.route('http://127.0.0.2:9/**', (route) => {
    foreign.push(route.request().url())
    return route.abort()
  })

  await openMail(page, address, 'linyue')
  await receive(page)
  // Kept as a locator, not as an element, so it can be asked again after the answer has been sent.
  const row = mails(page, 'Blue mugs')
  await expect(row).toContainText(buyer.name)
  await expect(row).toContainText('Mug list.csv')
  await row.tap()
  await expect(body(page)).toContainText('3,000 pieces')
  const picture = body(page).getByAltText('mug')
  // The text can be there before the picture is decoded, hence the polling.
  await expect.poll(() => picture.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(1)
  // It would like to be higher than its frame, which is as high as the mail.
  expect((await top(page).locator('iframe').boundingBox())?.height).toBeLessThan(500)
  // Two files came with the mail, but dot.gif is shown in the text by its cid, so one remains to
  // be listed.
  await tap(page, /Attachments: 1/)
  await expect(top(page).getByText('Mug list.csv')).toBeVisible()
  // The title would be 'run' if the script in the mail had been executed, and the list below would
  // hold seen.gif if its remote picture had been asked for.
  expect(await page.title()).not.toBe('run')
  expect(foreign).toEqual([])
  // The link shows one host and leads to another. The question has to name the one it leads to,
  // and the answer 'No' keeps the test on the page.
  await body(page).getByText('www.bank.example.com').tap()
  await expect(dialogs(page)).toContainText('trap.example.net')
  await choose(page, 'No')
  // The text can be read all the same when no translation comes.
  erp.disturb('/translate', { status: 500 })
  await tap(page, 'More')
  await choose(page, 'Translate')
  await expect(page.getByText('Could not translate the email')).toBeVisible()
  await expect(top(page).getByRole('article')).toContainText('3,000 pieces')
  await tap(page, 'Back')
  // With a path alone, this lifts the failure that was set for it above.
  erp.disturb('/translate')
  await tap(page, 'More')
  await choose(page, 'Translate')
  await expect(top(page).getByRole('article')).toContainText('3,000 pieces')
  await tap(page, 'Back')

  // The answer begins with what the company has prepared, and ends with what it answers.
  await tap(page, 'Reply')
  // The editor lies in the frame as well, so this locator is good for any mail written on this
  // page.
  const text = body(page).getByRole('textbox')
  await expect(text).toContainText(`Dear ${buyer.name}`)
  await expect(text).toContainText('Joy Lin')
  await expect(text.locator('blockquote')).toContainText('3,000 pieces')
  // A tap near the upper left corner sets the caret at the start of the text. The middle of the
  // field could lie in the quotation.
  await text.tap({ position: { x: 20, y: 12 } })
  await page.keyboard.type('USD 1.20 each.')
  await tap(page, 'Cc, Bcc')
  // The copy is what brings the answer into the box of xuhan, who looks for it below.
  await page.getByLabel('Cc', { exact: true }).fill('xuhan@example.com')
  await tap(page, 'Send')
  await expect(page.getByText('Sent!')).toBeVisible()
  await tap(page, 'Back')
  // The mark has to be in the row but needn't be visible, so being attached is enough.
  await expect(row.getByText('reply', { exact: true })).toBeAttached()

  // Runs beside the first page, which stays open for the steps that follow.
  const colleague = await newPage(browser)
  await openMail(colleague, address, 'xuhan')
  await receive(colleague)
  await tap(colleague, 'Search')
  await colleague.getByRole('combobox').fill('blue mugs')
  await colleague.keyboard.press('Enter')
  await mails(colleague, 'RE: Blue mugs').tap()
  await expect(body(colleague)).toContainText('USD 1.20 each.')
  await colleague.close()

  // What needs an approval waits for it.
  await tap(page, 'New email')
  await page.getByLabel('To', { exact: true }).fill('buyer@example.com')
  await page.getByLabel('Subject').fill('独家代理 for Norway')
  await tap(page, 'Send')
  // The answer above was sent straight away. This one is expected to stop and to name the person
  // who has to approve it.
  await expect(page.getByText(/awaits.*顾岚/)).toBeVisible()

  const manager = await newPage(browser)
  await openMail(manager, address, 'boss')
  await openBox(manager, /^For my approval/)
  await mails(manager, '独家代理').tap()
  await tap(manager, 'Approve and send')
  await expect(manager.getByText('Sent!')).toBeVisible()
  // Once approved, it has to leave the list of what still waits.
  await expect(mails(manager, '独家代理')).toHaveCount(0)
  // The box is read after the approval, and the mail looked for is the last one in it.
  const box = await server.boxes.open('buyer@example.com', 'demo123')
  const sent = await readMail(box?.at(-1)?.content ?? Buffer.alloc(0))
  // The manager released the mail, but its sender remains the one who wrote it.
  expect(sent).toMatchObject({
    subject: '独家代理 for Norway',
    from: { address: 'linyue@example.com' },
  })

  // He looks after the mails of his people, too.
  await manager.locator('.filter-bar .tab').nth(2).tap()
  await manager.getByText('Joy Lin', { exact: true }).tap()
  await expect(mails(manager, 'Blue mugs')).toBeVisible()
  // Merging takes the mail out of this person's list, and it is then found under Customer mail.
  // Handing it to a colleague takes it out of there in turn.
  await operate(manager, 'Blue mugs', 'Merge')
  await expect(mails(manager, 'Blue mugs')).toHaveCount(0)
  await openBox(manager, /^Customer mail/)
  await operate(manager, 'Blue mugs', 'Distribute to')
  await dialogs(manager).getByRole('searchbox').fill('xuhan')
  await dialogs(manager).getByText('Hannah Xu').tap()
  await expect(mails(manager, 'Blue mugs')).toHaveCount(0)
})

test('a mail is saved and sent once, as its writer has seen it, whatever others do to it', async ({
  page,
  address,
  erp,
}) => {
  const server = await startMailServer()
  erp.store.mail.server = server
  // Reads the store itself, past the page, so that a mail saved twice would show up as two. It
  // goes by the subject, which is why the steps below keep writing the same one.
  const stored = async () => {
    const writer = users.find(({ code }) => code === 'linyue') as User
    const mails = await erp.store.mail.mailsOf(writer)
    return mails.filter(({ subject }) => subject === 'Price list')
  }
  // Folders open all the same.
  erp.disturb('mail/get-pop3', { status: 500 })
  await openMail(page, address, 'linyue')
  await tap(page, 'New email')
  const text = body(page).getByRole('textbox')
  // Nobody has been entered yet, so the greeting has a gap where the name will go.
  await expect(text).toContainText('Dear ,')
  // Nobody is left out because of a slip of the finger, nor because a tap left the focus in the field.
  await page.getByLabel('To', { exact: true }).fill('Ann <buyer@example.com>, ben@example')
  // A bare click event moves no focus, unlike a tap. The unfinished text in the field has to be
  // examined although the field was never left.
  await top(page).getByRole('button', { name: 'Save', exact: true }).dispatchEvent('click')
  await page.getByText('ben@example: This is not a valid').tap()
  // Ann was accepted as a recipient and just the faulty rest stayed in the field, so emptying it
  // leaves her in the greeting.
  await page.getByLabel('To', { exact: true }).fill('')
  await page.getByLabel('Subject').fill('Price list')
  await expect(text).toContainText('Dear Ann,')
  // Whoever has tapped the names can change them.
  await top(page).locator('.summary', { hasText: 'Ann' }).tap()
  await expect(page.getByLabel('To', { exact: true })).toBeFocused()

  // Cleared once more, the page is the same as before, and still hears what is typed.
  await tap(page, 'Clear')
  await choose(page, 'Yes')
  await expect(text).not.toContainText('Dear')
  // What comes back greets whoever gets the mail now.
  const replaceRecipient = async (earlier: string, name: string) => {
    await top(page).locator('.summary', { hasText: earlier }).tap()
    await page.getByLabel('To', { exact: true }).press('Backspace')
    await page.getByLabel('To', { exact: true }).fill(`${name} <buyer@example.com>`)
    await page.getByLabel('Subject').fill('Price list')
  }
  // The text was cleared while the mail was still for Ann. Undo brings it back after the change to
  // Bob, and the greeting has to follow the recipient, not the old text.
  await replaceRecipient('Ann', 'Bob')
  await tap(page, 'Undo')
  await expect(text).toContainText('Dear Bob,')
  // The same once more for a text deleted by keyboard, without the Clear button.
  await text.press('ControlOrMeta+A')
  await text.press('Backspace')
  await expect(text).not.toContainText('Dear')
  await replaceRecipient('Bob', 'Cora')
  await tap(page, 'Undo')
  await expect(text).toContainText('Dear Cora,')
  await tap(page, 'Clear')
  await choose(page, 'Yes')
  await expect(text).not.toContainText('Dear')
  // The text is empty already, so no question is answered this time.
  await tap(page, 'Clear')
  // Enter in the subject leads on into the text, where the price is expected to land.
  await page.getByLabel('Subject').press('Enter')
  await page.keyboard.type('price 10')

  // A template takes the place of the text, but not for good.
  await tap(page, 'Actions')
  await choose(page, 'Insert template')
  await page.getByRole('option', { name: '报价信' }).tap()
  await choose(page, 'Replace')
  await expect(text).toContainText('报价日期')
  await expect(text).not.toContainText('price 10')
  await tap(page, 'Undo')
  await expect(text).toContainText('price 10')
  await tap(page, 'Redo')
  await expect(text).toContainText('报价日期')
  // Nor is what was written into it lost to one tap too many.
  await text.tap({ position: { x: 20, y: 12 } })
  await page.keyboard.type('until Friday')
  // There are two steps to go through, the template and the words typed into it. Two Undos lead
  // back to 'price 10', and two Redos bring both back.
  for (const step of ['Undo', 'Undo', 'Redo', 'Redo']) await tap(page, step)
  await expect(text).toContainText('until Friday')
  // Ends at the typed price, since this is the text that gets saved and is looked for in the draft
  // below.
  for (const step of ['Undo', 'Undo']) await tap(page, step)
  await expect(text).toContainText('price 10')

  // The mail reaches the store but the page never learns of it, so a simple repetition would store
  // it a second time.
  erp.disturb('mail/add', { loseAnswer: true })
  await tap(page, 'Save')
  // Whoever is quicker than one can read has the message again after his next try.
  await page.getByText('Could not save the email').tap()
  erp.disturb('mail/add')
  // The next try finds it there, and doesn't get through either.
  erp.disturb('mail/edit', { status: 502 })
  await tap(page, 'Save')
  await page.getByText('Could not save the email').tap()
  erp.disturb('mail/edit')
  await tap(page, 'Save')
  await expect(top(page).locator('.mail-row').first()).toBeVisible()
  // Three taps on Save, with a lost answer, a 502 and a success, have to leave a single mail.
  expect(await stored()).toHaveLength(1)

  // Meanwhile it gets another price on the user's other device.
  await openBox(page, /^Drafts/)
  await expect(mails(page, 'Price list').getByText('drafts', { exact: true })).toBeAttached()
  await mails(page, 'Price list').tap()
  await expect(body(page)).toContainText('price 10')
  const [draft] = await stored()
  if (!draft) throw new Error('no draft')
  // The other device's text goes into a file of its own, and the draft is pointed to it. The page
  // still knows the former file and can notice the difference.
  const content = Buffer.from('<p>price 12</p>')
  erp.store.files.set('other', {
    ...erp.store.files.get(draft.file_guid),
    guid: 'other',
    content,
  } as never)
  // Works because the entry returned by the store is the one it goes on using. The later changes
  // to the copy and to the sent mark rest on this as well.
  draft.file_guid = 'other'
  await tap(page, 'More')
  await choose(page, 'Send')
  // The mail isn't sent with a text that its writer hasn't seen. The page shows the new price
  // instead.
  await page.getByText('has been changed in the meantime').tap()
  await expect(body(page)).toContainText('price 12')

  // There it gets a copy for a colleague, and is sent while he goes on with it here.
  draft.cc_addr = 'xuhan@example.com'
  await tap(page, 'Edit')
  await expect(top(page).getByRole('button', { name: 'xuhan' })).toBeVisible()
  await expect(text).toContainText('price 12')
  // Marks the stored mail as sent while the editor still takes it for a draft, so saving can't
  // simply overwrite it.
  Object.assign(draft, { group_id: -2, sent: '1' })
  await page.getByLabel('Subject').fill('Price list')
  await tap(page, 'Save')
  await expect(dialogs(page)).toContainText('Save yours as a new email?')
  await choose(page, 'Yes')
  // The sent mail stays as it is and the saved one stands beside it as a draft, hence one '1' and
  // one '0'. Sorting makes the order in the store irrelevant.
  await expect
    .poll(async () => (await stored()).map(({ sent }) => sent).toSorted())
    .toEqual(['0', '1'])

  // The new one is thrown away there.
  await openBox(page, /^Drafts/)
  await mails(page, 'Price list').tap()
  await tap(page, 'Edit')
  await page.getByLabel('Subject').fill('Price list')
  // Removes the draft and spares the sent mail, so the editor now holds a mail that no longer
  // exists. Saving has to offer a new one here, too.
  for (const { id, sent } of await stored()) if (sent === '0') erp.store.mail.remove(id)
  await tap(page, 'Save')
  await expect(dialogs(page)).toContainText('Save yours as a new email?')
})

test('a mail is read and answered in the dark, and the answer leaves in its own colours', async ({
  page,
  address,
  erp,
}) => {
  const server = await startMailServer()
  erp.store.mail.server = server
  const box = await server.boxes.open('linyue@example.com', 'demo123')
  await server.boxes.deliver('linyue@example.com', await redInquiry())
  // Set before the app opens, so that it starts in the dark.
  await page.emulateMedia({ colorScheme: 'dark' })
  await openMail(page, address, 'linyue', 'system')
  await receive(page)
  await mails(page, 'Red letters').tap()
  // Asks for the computed colour, which is what the reader sees after all style rules, not what
  // the mail has written down.
  const colourOf = (text: string) =>
    body(page)
      .getByText(text)
      .first()
      .evaluate((element) => getComputedStyle(element).color)
  // The red #cc0000 gets lighter for a dark ground. The mail's own rule for dark screens would
  // have made it white, so that rule mustn't count.
  await expect.poll(() => colourOf('12500')).toBe('rgb(255, 168, 168)')
  expect(await colourOf('Best regards')).toBe('rgb(204, 204, 204)')
  // Steps from the body up to the root element, where the mail itself had asked for 'light dark'.
  const root = body(page).locator('xpath=..')
  await expect(root).toHaveCSS('color-scheme', 'light')
  // No number is broken, however narrow its column.
  const cell = body(page).getByText('12500').first()
  // An inline element has one rectangle for each line it stands on, so a number broken in two
  // would give 2.
  expect(await cell.evaluate((element) => element.getClientRects().length)).toBe(1)
  // A filter over the whole page would darken it simply but would spoil the pictures, so neither
  // the picture nor the root may have one.
  const filters = await body(page)
    .locator('img')
    .evaluate((image) => [image, document.documentElement].map((e) => getComputedStyle(e).filter))
  expect(filters).toEqual(['none', 'none'])
  // The tap brings the focus into the frame, without which the copy command would go elsewhere.
  // The selection follows it, because a tap could undo one made earlier.
  await cell.tap()
  await cell.evaluate((element) => getSelection()?.selectAllChildren(element))
  await page.keyboard.press('ControlOrMeta+C')

  await tap(page, 'Reply')
  await expect.poll(() => colourOf('12500')).toBe('rgb(255, 168, 168)')
  expect(await colourOf('Dear')).toBe('rgb(214, 218, 222)')
  // The sun rises while he writes.
  await body(page)
    .getByRole('textbox')
    .tap({ position: { x: 20, y: 12 } })
  await page.keyboard.type('Good morning')
  await page.keyboard.press('ControlOrMeta+V')
  // What is corrected, or joined with another line, keeps the colours that it has on paper.
  const greeting = body(page).getByText('Best regards', { exact: true })
  // 'Best regards' has 12 characters, so the caret stands behind the last one. Deleting the s and
  // typing it again leaves the words the same but puts a fresh letter into them.
  await greeting.evaluate(({ firstChild }) => getSelection()?.collapse(firstChild, 12))
  await page.keyboard.press('Backspace')
  await page.keyboard.type('s')
  const line = body(page).getByText('Your warehouse')
  // Backspace at the very start of a line joins it to the one before, whose grey #333333 it must
  // not take on.
  await line.evaluate((element) => getSelection()?.collapse(element, 0))
  await page.keyboard.press('Backspace')
  // From here on the colours adapted to the dark have to give way to the real ones, also in what
  // was typed and pasted meanwhile.
  await page.emulateMedia({ colorScheme: 'light' })
  await expect.poll(() => colourOf('Good morning')).toBe('rgb(31, 35, 41)')
  expect(await colourOf('12500')).toBe('rgb(204, 0, 0)')
  await tap(page, 'Send')
  await expect(page.getByText('Sent!')).toBeVisible()
  // The mail goes from linyue to linyue, so the answer lands in the box that was opened at the
  // start and is now the last one in it.
  const { html, subject } = await readMail(box?.at(-1)?.content ?? Buffer.alloc(0))
  expect(subject).toBe('RE: Red letters')
  // The red stood in a style sheet and the ground in the cell, #ffe08a being 255, 224, 138. Both
  // leave inside the cell, and with the light colours.
  expect(html).toContain('<td style="color: rgb(204, 0, 0); background: rgb(255, 224, 138);">')
  expect(html).toMatch(/Good morning<span style="color: rgb\(204, 0, 0\)[^>]*>12500/)
  // The joined line carries its own colour along in a span, since the paragraph around it has
  // another.
  expect(html).toMatch(/Best regards<span style="color: rgb\(31, 35, 41\)[^>]*>Your warehouse/)
})

test('a mail that is being written outlives the app', async ({ page, address, erp }) => {
  // The refusal arrives as a regular answer, with the error in its body. Its message must not end
  // up in the mail as a signature, which is checked once the text is back.
  const refusal = { err_code: 404, err_msg: 'No such signature', result: null }
  erp.disturb('mail/get-signature', { body: JSON.stringify(refusal) })
  await openMail(page, address, 'linyue')
  await tap(page, 'New email')
  await page.getByLabel('Subject').fill('Half a thought')
  const text = body(page).getByRole('textbox')
  await text.tap({ position: { x: 20, y: 12 } })
  await page.keyboard.type('It was going to be')
  // Nothing on the page tells when the text has been kept, so the test gives it time before the
  // reload.
  await page.waitForTimeout(1500)

  // Another window knows that it is still being written.
  const other = await page.context().newPage()
  await other.goto(address)
  await other.getByRole('tab', { name: 'Modules' }).tap()
  await other.getByRole('button', { name: 'Mail', exact: true }).tap()
  await expect(top(other).locator('.mail-row').first()).toBeVisible()
  // A check that no dialog is there would pass at once, so a late one gets the time to appear.
  await other.waitForTimeout(500)
  await expect(dialogs(other)).toHaveCount(0)
  await other.close()

  await page.reload()
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Mail', exact: true }).tap()
  await expect(dialogs(page)).toContainText('Half a thought')

  // Whoever doesn't wait for it gets it another time.
  const goOn = erp.hold('mail/get-smtp')
  await choose(page, 'Continue')
  await expect(top(page).getByText('New email')).toBeVisible()
  await top(page).getByRole('button', { name: 'Back' }).tap()
  goOn()
  await expect(top(page).locator('.mail-row').first()).toBeVisible()
  // Goes out of the mail list and in again, since the offer is made on entering. The mail has to
  // be offered anew although 'Continue' was chosen before.
  await top(page).getByRole('button', { name: 'Back' }).tap()
  await page.getByRole('button', { name: 'Mail', exact: true }).tap()
  await expect(dialogs(page)).toContainText('Half a thought')
  await choose(page, 'Continue')
  await expect(page.getByLabel('Subject')).toHaveValue('Half a thought')
  await expect(text).toContainText('It was going to be')
  await expect(text).not.toContainText('No such signature')
  // The names fold up when they are left, but not before the tap has reached what lies below them.
  const people = ['ann', 'ben', 'cy', 'dan'].map((name) => `${name}@b.example`)
  // Joined with commas, the four addresses are entered at one go, and the folded button then shows
  // the part of each before the @.
  await page.getByLabel('To', { exact: true }).fill(people.join())
  await page.getByLabel('Subject').tap()
  await top(page).getByRole('button', { name: 'ann,ben,cy,dan' }).tap()
  // The names are unfolded at this moment. If they folded up at the first touch, the button would
  // move away from under the finger.
  await tap(page, 'Attachments')
  await choose(page, 'Cancel')
  await top(page).getByRole('button', { name: 'Back' }).tap()
  // Has to discard the kept copy, too, which is why the app is loaded again and must offer
  // nothing.
  await choose(page, "Don't save")
  await expect(top(page).locator('.mail-row').first()).toBeVisible()
  await page.reload()
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Mail', exact: true }).tap()
  await expect(top(page).locator('.mail-row').first()).toBeVisible()
  await expect(dialogs(page)).toHaveCount(0)
})

test('mails are received in one window at a time', async ({ page, address, erp }) => {
  const server = await startMailServer()
  await server.boxes.open('linyue@example.com', 'demo123')
  await server.boxes.deliver('linyue@example.com', await inquiry('linyue@example.com'))
  // The account is mended after the first try.
  erp.store.mail.server = { ...server, ports: { ...server.ports, pop3: 1 } }
  await openMail(page, address, 'linyue')
  await startReceiving(page)
  await expect(page.locator('.receive-status')).toContainText("Can't reach the server")
  // Put right in the store while the app stays open, so the next try has to use the new ports
  // without a reload.
  erp.store.mail.server = server

  // Stops the first window in the middle of receiving, so the second is sure to meet a run that
  // hasn't ended.
  const goOn = erp.hold('mail/check-uid')
  await startReceiving(page)
  await expect(page.locator('.receive-status')).toContainText('Receiving')
  const other = await page.context().newPage()
  await other.goto(address)
  await other.getByRole('tab', { name: 'Modules' }).tap()
  await other.getByRole('button', { name: 'Mail', exact: true }).tap()
  await startReceiving(other)
  await expect(other.getByText('Mail is being received, please wait')).toBeVisible()
  // Whoever has left the list meanwhile finds them there, too.
  await tap(page, 'Back')
  await page.getByRole('button', { name: 'Mail', exact: true }).tap()
  await expect(top(page).locator('.mail-row').first()).toBeVisible()
  // Let go after the list was left and opened again, so the new list has to show the progress of a
  // run it didn't start.
  goOn()
  await expect(page.locator('.receive-status')).toContainText('Done', { timeout: 60_000 })
  await expect(mails(page, 'Blue mugs')).toBeVisible()
  await expect(other.locator('.receive-status')).toBeHidden()

  // Whoever reads older mails meanwhile keeps his place.
  await server.boxes.deliver('linyue@example.com', await redInquiry())
  // Held so that the list is scrolled down before the new mail comes in.
  const goOnAgain = erp.hold('mail/check-uid')
  await startReceiving(page)
  await expect(page.locator('.receive-status')).toContainText('Receiving')
  const list = top(page).locator('.scroller')
  await list.evaluate((element) => element.scrollTo(0, 3000))
  await expect(mails(page, 'Blue mugs')).not.toBeInViewport()
  goOnAgain()
  await expect(page.locator('.receive-status')).toContainText('Done', { timeout: 60_000 })
  await page.waitForTimeout(500)
  // New rows at the top may shift the position a little, so it needn't be 3000 exactly. A list
  // that jumped to its start would be near 0.
  expect(await list.evaluate((element) => element.scrollTop)).toBeGreaterThan(2000)
  // So does who chooses some.
  const row = { x: 200, y: 400 }
  // Start and end are the same point, and the finger rests for 800 ms: a long press, which begins
  // the choosing of rows.
  await touch(page, row, row, { rest: 800 })
  const exit = top(page).getByRole('button', { name: 'Exit' })
  await expect(exit).toBeVisible()
  await list.evaluate((element) => element.scrollTo(0, 0))
  await expect(mails(page, 'Blue mugs')).toBeInViewport()
  // The mail that came in is looked for after the choosing has ended, when the list is free to
  // change again.
  await exit.tap()
  await expect(mails(page, 'Red letters')).toBeVisible()
})
