/*
 * Tries out attachments on a gallery page: uploading, opening, sharing and deleting files, paging
 * through pictures, and breaking off transfers. The gallery runs against a sample server started
 * for each test. Through its disturb method the tests make single addresses fail, hang or answer
 * nonsense, and a call without a reply to give brings the normal answers back. Downloads and file
 * choosers are awaited from before the tap that causes them.
 */
import type { Page } from '@playwright/test'
import { startSampleServer, type SampleServer } from '../sample-server/server.ts'
import { dialogs } from './dialogs.ts'
import { expect, test as base } from './gallery.ts'

const test = base.extend<{ erp: SampleServer }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads the names of what a fixture needs.
  erp: async ({}, use) => {
    const erp = await startSampleServer()
    await use(erp)
    await erp.close()
  },
  // Replaces the gallery's list of servers. Because it asks for erp, the sample server is running
  // and its port known before the list is made.
  servers: async ({ erp }, use) => use([{ name: 'Sample', host: '127.0.0.1', port: erp.port }]),
})

test.use({ viewport: { width: 375, height: 740 }, hasTouch: true, isMobile: true })

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function choose(page: Page, source: string, ...names: string[]) {
  // Registered before the tap, as the event could otherwise pass unnoticed. It is awaited only
  // afterwards, since waiting here would block the tap itself.
  const choosing = page.waitForEvent('filechooser')
  await button(page, source).tap()
  // Each file has 200,000 bytes; divided by 1024 that makes 195.3, the size in KB that the sheet
  // shows.
  const files = names.map((name) => ({ name, mimeType: '', buffer: Buffer.alloc(200_000, 'a') }))
  await (await choosing).setFiles(files)
}

test('a file is uploaded, opened, shared and removed', async ({ page, gallery, erp }) => {
  await page.goto(`${gallery}#attachments`)
  await button(page, 'Sign in, to upload').tap()
  await expect(page.getByText('signed in')).toBeVisible()
  await button(page, 'Add attachments').tap()
  await choose(page, 'Choose file', 'Notes.txt')
  await expect(page.getByText('Uploaded')).toBeVisible()

  const tile = button(page, 'Notes.txt')
  const sheet = dialogs(page, { name: 'Notes.txt' })
  await tile.tap()
  await expect(sheet).toContainText('195.3 KB')
  const opening = page.waitForEvent('download')
  await sheet.getByRole('button', { name: 'Notes.txt' }).tap()
  expect((await opening).suggestedFilename()).toBe('Notes.txt')

  // Opening a file closes the sheet, so it has to be opened again for sharing.
  await expect(sheet).toBeHidden()
  await tile.first().tap()
  const sharing = page.waitForEvent('download')
  await sheet.getByRole('button', { name: 'Share' }).tap()
  expect((await sharing).suggestedFilename()).toBe('Notes.txt')
  // The copy on the device serves both.
  expect(erp.requests.filter(({ path }) => path.startsWith('/file/download/'))).toHaveLength(1)

  await button(page, 'Contract.pdf').first().tap()
  const missing = dialogs(page, { name: 'Contract.pdf' })
  await missing.getByRole('button', { name: 'Contract.pdf' }).tap()
  await page.getByText('Could not download the file').tap()
  // After a failed download the sheet is still there and is closed by hand.
  await missing.getByRole('button', { name: 'Close' }).tap()

  await tile.click({ button: 'right' })
  await button(page, 'Delete').tap()
  await expect(tile).toHaveCount(0)
  // The upload fails with the server's own words, which have to reach the user, and no tile may
  // remain for the lost file.
  erp.disturb('/file/upload/1', { status: 500, body: 'disk full' })
  await button(page, 'Add attachments').tap()
  await choose(page, 'Choose file', 'Lost.txt')
  await expect(page.getByText('disk full')).toBeVisible()
  await expect(button(page, 'Lost.txt')).toHaveCount(0)
})

test('pictures fill the screen', async ({ page, gallery }) => {
  await page.goto(`${gallery}#attachments`)
  const tile = button(page, 'splash-02.jpg')
  await tile.tap()
  const shown = page.locator('[data-page="/image-gallery"]')
  // Wholly in view means that the picture has finished sliding in.
  await expect(shown.locator('img[src*="splash-02"]')).toBeInViewport({ ratio: 1 })
  await page.keyboard.press('ArrowRight')
  // A picture that can't be loaded shows a message in its place and doesn't stop the arrow keys
  // from going on to the next.
  await expect(shown.getByText('Could not load the picture')).toBeVisible()
  await page.keyboard.press('ArrowRight')
  await expect(shown.locator('img[src*="splash-03"]')).toBeInViewport({ ratio: 1 })
  await expect(shown.getByText('Could not load the picture')).toBeHidden()
  await page.touchscreen.tap(180, 300)
  await expect(shown).toHaveCount(0)
  // Closing returns the focus to the tile that opened the pictures.
  await expect(tile).toBeFocused()
})

test.describe('with a mouse', () => {
  // Overrides the touch settings that the rest of the tests use.
  test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false, isMobile: false })

  test('a picture grows with the wheel and moves with the mouse', async ({ page, gallery }) => {
    await page.goto(`${gallery}#attachments`)
    await button(page, 'splash-02.jpg').click()
    const shown = page.locator('[data-page="/image-gallery"]')
    const picture = shown.locator('img[src*="splash-02"]')
    await expect(picture).toBeInViewport({ ratio: 1 })
    // boundingBox gives null for a picture that isn't visible; an empty box lets the polls try
    // again instead of throwing.
    const boxOf = async () => (await picture.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 }
    const before = await boxOf()
    await picture.hover()
    // Turning the wheel up, a negative distance, enlarges the picture.
    await page.mouse.wheel(0, -800)
    await expect.poll(async () => (await boxOf()).width).toBeGreaterThan(2 * before.width)
    const large = await boxOf()
    await page.mouse.down()
    // Hovering left the mouse in the middle of the centred picture, at a height of 400 in a window
    // of 800. Moving to 500 drags it down by 100, which the next check adds to the old position.
    await page.mouse.move(640, 500, { steps: 5 })
    await page.mouse.up()
    await expect.poll(async () => (await boxOf()).y).toBeCloseTo(large.y + 100, 0)
    // That was no click, which closes the pictures.
    await page.mouse.click(640, 400)
    await expect(shown).toHaveCount(0)
  })
})

test('files come one by one, from the device and from elsewhere', async ({ page, gallery }) => {
  await page.goto(`${gallery}#attachments`)
  const row = page.locator('.setting-row', { hasText: 'Choose files' })
  await row.tap()
  await choose(page, 'Choose file', 'a.txt', 'b.txt')
  // Each file is told with its place and the total, in the order chosen.
  await expect(row).toContainText('1/2 a.txt 2/2 b.txt')
  await row.tap()
  // This source brings its file without a file chooser, so the helper choose, which waits for one,
  // would not fit.
  await button(page, 'File library').tap()
  await expect(row).toContainText('1/1 library.txt')
  await expect(page.getByText('Uploading')).toBeHidden()
})

test('an upload and a download can be left, and leave nothing behind', async ({
  page,
  gallery,
  erp,
}) => {
  await page.goto(`${gallery}#attachments`)
  await button(page, 'Sign in, to upload').tap()
  await expect(page.getByText('signed in')).toBeVisible()
  const upload = async () => {
    await button(page, 'Add attachments').tap()
    await choose(page, 'Choose file', 'Notes.txt')
  }
  const tile = button(page, 'Notes.txt')

  // The request gets no answer, so nothing but Cancel can end the upload.
  erp.disturb('/file/upload/1', { hang: true })
  await upload()
  // The sheet below has one, too, until it is gone.
  await button(page, 'Cancel').last().tap()
  await expect(button(page, 'Cancel')).toHaveCount(0)
  // Breaking off is the user's own wish and not reported as an error.
  await expect(page.getByRole('alert')).toBeHidden()
  await expect(tile).toHaveCount(0)
  erp.disturb('/file/upload/1')
  await upload()
  await tile.tap()

  // The last key in the store is that of the file just uploaded, so the address can be disturbed
  // before the app asks for it.
  const address = `/file/download/1/${[...erp.store.files.keys()].at(-1)}`
  const picture = dialogs(page, { name: 'Notes.txt' }).getByRole('button', { name: 'Notes.txt' })
  erp.disturb(address, { hang: true })
  await picture.tap()
  await expect(button(page, 'Cancel')).toBeVisible()
  // Going back ends the download but leaves the sheet open, as the next tap on its button shows.
  await page.goBack()
  await expect(button(page, 'Cancel')).toBeHidden()
  // The login page of a public network.
  erp.disturb(address, { body: '<h1>Welcome to our hotel</h1>' })
  await picture.tap()
  await page.getByText('Could not download the file').tap()
  // With normal answers back, the same button has to fetch the real file. Had the hotel's page
  // been kept as the copy on the device, the earlier failure would have outlived its cause.
  erp.disturb(address)
  const opening = page.waitForEvent('download')
  await picture.tap()
  expect((await opening).suggestedFilename()).toBe('Notes.txt')
})
