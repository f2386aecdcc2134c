/*
 * Fills in the gallery's forms by touch and checks what the page shows and which record a save
 * leaves behind. openForm leads to a form, fillIn chooses how to answer by the control it meets,
 * and answerSheet deals with the dialog that a control opens. save reads the record back from the
 * page as JSON, so that data is compared and not only looks. The first two tests take their fields
 * from the sample server's own form definition; the others walk through the sale form by hand.
 */
import type { Locator, Page } from '@playwright/test'
import { everyEditor } from '../sample-server/data/forms/every-editor.ts'
import type { Field } from '../sample-server/data/forms/form.ts'
import type { Language } from '../sample-server/texts.ts'
import { dialogs } from './dialogs.ts'
import { expect, testWithServer as test } from './gallery.ts'

// tap() throws in a context without touch, so this holds for the tablet too, whose options don't
// mention it.
test.use({ hasTouch: true, contextOptions: { reducedMotion: 'reduce' } })

// On some days in Santiago midnight is left out.
const phone = {
  viewport: { width: 375, height: 740 },
  isMobile: true,
  timezoneId: 'America/Santiago',
}
/**
 * Los Angeles is behind UTC: a day read as midnight UTC, such as 2024-03-05, is still the 4th
 * there.
 */
const tablet = { viewport: { width: 1024, height: 768 }, timezoneId: 'America/Los_Angeles' }
/**
 * The labels of the gallery's language buttons. A language added to the type without a label here
 * is a type error.
 */
const languages: Record<Language, string> = { zh: '中文', en: 'English' }

/**
 * The language is switched before the form opens. The form's name must match exactly, since
 * Playwright otherwise takes a button that merely contains it.
 */
async function openForm(page: Page, gallery: string, name: string, language: Language = 'en') {
  await page.goto(gallery)
  await page.getByRole('button', { name: languages[language] }).tap()
  await page.getByRole('button', { name: 'forms' }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
  const form = page.locator('.form-view')
  // The sign-in comes first.
  await expect(form).toBeVisible({ timeout: 30_000 })
  return form
}

/** What the record holds when the form has let it be saved. */
async function save(page: Page): Promise<Record<string, unknown>> {
  await page.locator('[data-page]').getByRole('button', { name: 'Save' }).tap()
  const saved = page.getByTestId('saved')
  // textContent() doesn't wait for content, and JSON.parse fails on an empty text, so the first
  // character is awaited here. Text that is already there passes at once: this suits the first
  // record saved on a page.
  await expect(saved).toHaveText(/./)
  return JSON.parse((await saved.textContent()) ?? '')
}

/**
 * Its length comes back in the expected record, as the number of bytes in column_image.
 */
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

async function choosePicture(page: Page) {
  // The waiting starts before the tap and is awaited after it; a chooser that opened in between
  // would otherwise be missed.
  const choosing = page.waitForEvent('filechooser')
  await dialogs(page).getByRole('button').nth(2).tap()
  await (await choosing).setFiles({ name: 'a.png', mimeType: 'image/png', buffer: picture })
  // Nothing else can be filled in while it goes up.
  await expect(page.locator('.overlay.blocks')).toHaveCount(0)
}

/** What is typed into the search of a dictionary. Where it has no such entry, the text itself is taken. */
const searches: Record<string, string> = { control4: '德国', freechoice: '青色' }

/** Does what the opened sheet asks for: writes a text, chooses an entry or a user, or takes the day that it offers. */
async function answerSheet(page: Page, search = '') {
  const sheet = dialogs(page)
  // A sheet is known by what it holds: a text area, entries or users, or wheels for a day or time.
  // These locators look nothing up until they are used.
  const text = sheet.locator('textarea')
  const entry = sheet.getByRole('option').or(sheet.locator('.member-tree .name')).first()
  const wheels = sheet.getByRole('spinbutton').or(sheet.locator('.wheels')).first()
  // isVisible() below answers at once, without waiting, so one of the three has to be there first.
  // The last first() is needed because more than one can match.
  await expect(text.or(entry).or(wheels).first()).toBeVisible()
  if (search) await sheet.getByRole('searchbox').fill(search)
  // Here the text itself is taken with a button of its own, so 青色 ends up in the record as typed.
  // 德国 goes on to the choice of an entry and is saved as DE.
  if (search === searches.freechoice) {
    await sheet.getByRole('button', { name: /确定|OK/ }).tap()
    return expect(sheet).toBeHidden()
  }
  // Wheels are left as they stand, which takes the value they offer. The line break in the text
  // has to survive the saving, as type6 shows.
  if (await text.isVisible()) await text.fill('第一行\n第二行')
  else if (!(await wheels.isVisible())) await chooseIn(sheet)
  // A sheet without this button, or one that the choice has already closed, only needs the check
  // below.
  const ok = sheet.locator('header .ok')
  if (await ok.isVisible()) await ok.tap()
  await expect(sheet).toBeHidden()
}

async function chooseIn(sheet: Locator) {
  // Buttons with aria-expanded unfold a branch of the tree and choose nobody.
  const users = sheet.locator('.member-tree button:not([aria-expanded])')
  await sheet.getByRole('option').or(users).first().tap()
}

async function fillIn(page: Page, form: Locator, { name, caption }: Field, language: Language) {
  // getByLabel also finds labels that merely contain the caption, as "Clear Customer" contains
  // "Customer"; the first match is taken.
  const control = form.locator(`[data-field="${name}"]`).getByLabel(caption[language]).first()
  if ((await control.getAttribute('role')) === 'switch') return control.check()
  if ((await control.getAttribute('role')) === 'combobox') {
    await control.tap()
    // Fields without a search give undefined here, which becomes the empty default and leaves the
    // search box alone.
    return answerSheet(page, searches[name])
  }
  // Comes after the roles, so a switch or combobox made of a button never gets here. What is left
  // opens the choice of a picture.
  if ((await control.evaluate(({ tagName }) => tagName)) === 'BUTTON') {
    await control.tap()
    return choosePicture(page)
  }
  // fill() would wait for a read-only input to become editable until the time runs out.
  if (await control.evaluate((input) => input.hasAttribute('readonly'))) return
  // An inputmode is taken as the sign of a number: column_decimal gets 12. Others get the Chinese
  // caption in both languages, such as "列：nvarchar 1", so one expected record serves both runs.
  return control.fill((await control.getAttribute('inputmode')) ? '12' : `${caption.zh} 1`)
}

// "as const" keeps 'zh' and 'en' as literal types; as plain strings they wouldn't fit Language.
for (const [screen, options, language] of [
  ['phone', phone, 'zh'],
  ['tablet', tablet, 'en'],
] as const) {
  test.describe(`on a ${screen}`, () => {
    test.use(options)
    test(`every editor is filled in and saved, in ${languages[language]}`, async ({
      page,
      gallery,
    }) => {
      // Triples the time limit, since the fields are filled in one after another.
      test.slow()
      const form = await openForm(page, gallery, 'every-editor', language)
      // The definition drives the test: a field added to it is filled in and expected among the
      // saved names without a change here.
      const fields = everyEditor.main.forms[1]?.fields ?? []
      await expect(form.locator('[data-field]')).toHaveCount(fields.length)
      // Its dictionary doesn't exist. The field names it instead of failing, and is left out of
      // the filling and of the saved names.
      await expect(form.locator('[data-field=nodictionary]')).toContainText('DictNowhere')
      for (const field of fields.filter(({ name }) => name !== 'nodictionary')) {
        await test.step(field.name, () => fillIn(page, form, field, language))
      }
      const data = await save(page)
      // After the save the form has to show the same value that went into the record.
      await expect(form.locator('[data-field=control31]')).toContainText(String(data.control31))
      // The first one gets its number from the server.
      const typed = fields.filter(({ name }) => !['control9', 'nodictionary'].includes(name))
      // The record's keys are in lower case. Both lists are sorted, so order doesn't matter, but a
      // missing or additional key fails.
      const names = typed.map(({ name }) => name.toLowerCase())
      expect(Object.keys(data).toSorted()).toEqual(names.toSorted())
      // Values that depend on the current day or on the server are checked by their form only.
      expect(data).toMatchObject({
        type0: '1',
        type6: '第一行\n第二行',
        column_nvarchar: '列：nvarchar 1',
        column_decimal: 12,
        column_image: `${picture.length} bytes`,
        column_datetime: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:00$/),
        onecustomer: 'Lorviwick Garden NV',
        severalusers: 'boss',
        freechoice: '青色',
        control4: 'DE',
        control20: 'DEHAM',
        control31: expect.stringMatching(/^\d{4}-\d\d-\d\d$/),
        bykey: '1',
        bytext: 'First',
        tosearch: '查询文本 1',
        clock: expect.stringMatching(/^\d\d:\d\d:\d\d$/),
        document: expect.stringMatching(/./),
        unknowneditor: '未知编辑器 1',
      })
    })
  })
}

test.describe('on a tablet', () => {
  test.use(tablet)

  test('records stand in a table, and can be opened or chosen together', async ({
    page,
    gallery,
  }) => {
    await openForm(page, gallery, 'sale')
    const table = page.getByRole('table')
    await expect(table.getByRole('columnheader').first()).toHaveText('Contract no.')
    await table.getByRole('cell').first().tap()
    await expect(page.getByText('Opened 0')).toBeVisible()
    await page.getByRole('button', { name: 'Choose rows' }).tap()
    // The same tap that opened the row before now ticks it.
    await table.getByRole('cell').first().tap()
    // Counts the box in the head as well, so "Select all" must not be ticked yet.
    await expect(table.getByRole('checkbox', { checked: true })).toHaveCount(1)
    const all = table.getByRole('checkbox', { name: 'Select all' })
    await all.check()
    await expect(table.getByRole('checkbox', { checked: false })).toHaveCount(0)
    // Taking one row out again has to untick "Select all" too.
    await table.getByRole('cell').first().tap()
    await expect(all).not.toBeChecked()
  })
})

test.describe('on a phone', () => {
  // Without these permissions the page's call to writeText could be refused.
  test.use({ ...phone, permissions: ['clipboard-read', 'clipboard-write'] })

  test('what is wrong stands at its field, and the form leads there', async ({ page, gallery }) => {
    const form = await openForm(page, gallery, 'sale')
    const rate = form.getByRole('textbox', { name: 'Exchange rate' })
    await rate.tap()
    // Seven decimal places, one too many; the message has to come while the field still has the
    // focus.
    await page.keyboard.type('7.1234567')
    await expect(form.getByRole('alert')).toHaveText('At most 6 decimal places')
    await page.evaluate(() => navigator.clipboard.writeText(' 1,234.50 '))
    await rate.selectText()
    await page.keyboard.press('ControlOrMeta+v')
    // Pasting drops the spaces and the comma but keeps the last zero. Enter then tidies 1234.50 to
    // 1234.5 and moves on to the next field.
    await expect(rate).toHaveValue('1234.50')
    await expect(form.getByRole('alert')).toHaveCount(0)
    await page.keyboard.press('Enter')
    await expect(rate).toHaveValue('1234.5')
    const terms = form.getByRole('combobox', { name: 'Price terms' })
    await expect(terms).toBeFocused()
    await rate.press('Tab')
    await expect(terms).toBeFocused()

    // Not save(), which would wait for a record: this one is refused.
    await page.locator('[data-page]').getByRole('button', { name: 'Save' }).tap()
    const date = form.getByRole('combobox', { name: 'Contract date' })
    await expect(date).toBeFocused()
    await expect(date).toBeInViewport()
    await expect(date).toHaveAccessibleDescription('This field is required')
    // The contract date and the three fields answered below.
    await expect(form.getByText('This field is required')).toHaveCount(4)

    await date.tap()
    await answerSheet(page)
    for (const name of ['Customer', 'Salesperson', 'Currency']) {
      await form.getByRole('combobox', { name, exact: true }).tap()
      await answerSheet(page)
    }
    // The rate is saved as a number, and a customer as a name together with its key in _custname.
    expect(await save(page)).toMatchObject({
      exchangerate: 1234.5,
      custname: 'Lorviwick Garden NV',
      _custname: 1,
      opcode: 'boss',
    })
  })

  test('a choice depends on another, can be cleared, and a text is not lost by accident', async ({
    page,
    gallery,
  }) => {
    const form = await openForm(page, gallery, 'sale')
    const sheet = dialogs(page)
    const customer = form.getByRole('combobox', { name: 'Customer', exact: true })
    const contact = form.getByRole('combobox', { name: 'Contact' })
    await contact.tap()
    // Without a customer there is nothing to choose from, so the sheet says what is missing.
    await expect(sheet).toContainText('Please select Customer')
    await page.goBack()
    await customer.tap()
    await sheet.getByRole('searchbox').fill('C00042')
    // Waits until the search has taken effect, as answerSheet takes whichever entry comes first.
    await expect(sheet.getByRole('option')).toHaveCount(1)
    await answerSheet(page)
    await contact.tap()
    await answerSheet(page)
    await expect(contact).not.toHaveText('Please select')
    await form.getByRole('button', { name: 'Clear Customer' }).tap()
    await expect(customer).toHaveText('Please select')
    await expect(contact).toHaveText('Please select')
    // The tap on the clear button must not open the sheet of its row as well.
    await expect(sheet).toHaveCount(0)

    const row = form.locator('[data-field=remark]')
    const remarks = row.getByRole('combobox')
    const box = await row.boundingBox()
    // The arrow belongs to what one taps.
    await row.tap({ position: { x: (box?.width ?? 0) - 8, y: 28 } })
    await sheet.getByRole('textbox').fill('Handle with care')
    // Going back with a text that isn't taken yet asks first; "No" leads back to the sheet with
    // the text still in it.
    await page.goBack()
    await page.getByRole('button', { name: 'No', exact: true }).tap()
    await expect(sheet.getByRole('textbox')).toHaveValue('Handle with care')
    await sheet.getByRole('button', { name: 'OK' }).tap()
    await expect(remarks).toHaveText('Handle with care')
    await remarks.press('Delete')
    await expect(remarks).toHaveText('Please enter')

    await page.getByRole('button', { name: 'read only' }).tap()
    await expect(form.getByRole('combobox')).toHaveCount(0)
    await expect(form.locator('.required')).toHaveCount(0)
    const amount = form.getByRole('textbox', { name: 'Amount' })
    await expect(amount).toHaveValue('0.00')
    await expect(amount).not.toBeEditable()
  })
})
