import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { Browser, Page } from '@playwright/test'
import {
  prepareZXingModule,
  writeBarcode,
  type BarcodeSymbol,
  type WriterOptions,
} from 'zxing-wasm/writer'
import { expect, test as base } from './gallery.ts'

const writer = readFileSync('node_modules/zxing-wasm/dist/writer/zxing_writer.wasm')
prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(writer).buffer } })

/** Writes a film that the browser takes for its camera; without a code it shows a grey wall. */
function makeFilm(name: string, code?: BarcodeSymbol) {
  const [width, height, module] = [640, 480, code && code.width > 50 ? 4 : 8]
  const brightness = Buffer.alloc(width * height, 200)
  const left = Math.floor((width - (code?.width ?? 0) * module) / 2)
  const top = Math.floor((height - (code?.height ?? 0) * module) / 2)
  for (let y = 0; code && y < code.height * module; y++) {
    for (let x = 0; x < code.width * module; x++) {
      const dark = !code.data[Math.floor(y / module) * code.width + Math.floor(x / module)]
      brightness[(top + y) * width + left + x] = dark ? 16 : 235
    }
  }
  const frame = [Buffer.from('FRAME\n'), brightness, Buffer.alloc((width * height) / 2, 128)]
  const head = Buffer.from(`YUV4MPEG2 W${width} H${height} F30:1 Ip A1:1 C420jpeg\n`)
  mkdirSync('.cache/films', { recursive: true })
  const path = `.cache/films/${name}.y4m`
  writeFileSync(path, Buffer.concat([head, ...frame, ...frame]))
  return path
}

/** A document without a table of contents, which readers build themselves, with one drawing for each page. */
function makePdf(pages: string[]) {
  const page = (drawing: string, index: number) =>
    `${index * 2 + 3} 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents ${index * 2 + 4} 0 R>>endobj
${index * 2 + 4} 0 obj<</Length ${drawing.length}>>stream\n${drawing}\nendstream endobj\n`
  const numbers = pages.map((_, index) => `${index * 2 + 3} 0 R`).join(' ')
  return Buffer.from(`%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Count ${pages.length}/Kids[${numbers}]>>endobj
${pages.map(page).join('')}trailer<</Root 1 0 R>>`)
}

/** Bars a third of a millimetre wide, drawn as a document draws them. */
const drawBars = ({ data, width }: BarcodeSymbol) =>
  Array.from(data.subarray(0, width), (dark, x) => (dark ? '' : `${100 + x} 600 1 40 re f`)).join(
    '\n',
  )

interface CameraOptions {
  /** What the camera shows; without it the device has none. */
  film?: string
  allowed?: boolean
}

const test = base.extend<{ openGallery(options: CameraOptions): Promise<Page> }>({
  openGallery: async ({ playwright, launchOptions, gallery }, use) => {
    const browsers: Browser[] = []
    await use(async ({ film, allowed = true }) => {
      const browser = await playwright.chromium.launch({
        ...launchOptions,
        args: [
          ...(launchOptions.args ?? []),
          `--use-fake-device-for-media-stream${film ? '' : '=device-count=0'}`,
          ...(film ? [`--use-file-for-fake-video-capture=${film}`] : []),
          ...(allowed ? ['--use-fake-ui-for-media-stream'] : []),
        ],
      })
      browsers.push(browser)
      const page = await browser.newPage({
        viewport: { width: 375, height: 667 },
        isMobile: true,
        hasTouch: true,
      })
      await page.goto(`${gallery}#scan`)
      return page
    })
    await Promise.all(browsers.map((browser) => browser.close()))
  },
})

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const log = (page: Page) => page.getByRole('list', { name: 'Log' }).getByRole('listitem')

/** What the camera gives; it is active until the camera is off. */
const filmOf = (page: Page) =>
  page.evaluateHandle(() => {
    const film = document.querySelector('video')?.srcObject
    if (!(film instanceof MediaStream)) throw new Error('no camera')
    return film
  })

/** Nothing can hide a page of a browser without a screen. */
const setVisibility = (page: Page, state: DocumentVisibilityState) =>
  page.evaluate((state) => {
    Object.defineProperty(document, 'visibilityState', { value: state, configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }, state)

async function pick(page: Page, opener: string, file: { name: string; buffer: Buffer }) {
  const choosing = page.waitForEvent('filechooser')
  await button(page, opener).click()
  await (await choosing).setFiles({ mimeType: '', ...file })
}

test('a QR code before the camera', async ({ openGallery }) => {
  const { symbol } = await writeBarcode('合同 SO-2024-0042', { format: 'QRCode' })
  const page = await openGallery({ film: makeFilm('qr', symbol) })
  await button(page, 'a text').click()
  await expect(log(page)).toHaveText(['text "合同 SO-2024-0042"'])

  // Once is enough, even where the code stays in sight because its handler has failed.
  await button(page, 'a failing handler').click()
  await expect(page.getByText('The server did not answer in time.')).toBeVisible()
  await page.getByText('The server did not answer in time.').click()
  const film = await filmOf(page)
  expect(await film.evaluate(({ active }) => active)).toBe(true)
  await page.waitForTimeout(1000)
  await page.goBack()
  await expect(log(page)).toHaveText([/text/, 'handled code 合同 SO-2024-0042', 'left'])
  expect(await film.evaluate(({ active }) => active)).toBe(false)
})

test('tabs, a photo, and the app in the background', async ({ openGallery }) => {
  const page = await openGallery({ film: makeFilm('wall') })
  await button(page, 'three tabs').click()
  const tab = page.getByRole('tab', { name: 'Business card' })
  // It takes a moment until the camera may change hands.
  await expect(async () => {
    await tab.click()
    await expect(tab).toHaveAttribute('aria-selected', 'true', { timeout: 100 })
  }).toPass()

  await button(page, 'Take photo').click()
  await expect(page.getByRole('img', { name: 'The photo' })).toBeVisible()
  await page.goBack()
  await button(page, 'Take photo').waitFor()

  const film = await filmOf(page)
  await setVisibility(page, 'hidden')
  expect(await film.evaluate(({ active }) => active)).toBe(false)
  await setVisibility(page, 'visible')

  await button(page, 'Take photo').click()
  await button(page, 'Use photo').click()
  await expect(log(page)).toHaveText([
    'handled file image/jpeg with content',
    'closed with file image/jpeg with content',
  ])
})

test('codes in pictures and documents', async ({ openGallery }) => {
  const page = await openGallery({ film: makeFilm('wall') })
  await button(page, 'a text').click()
  await pick(page, 'Choose photo', { name: 'wall.png', buffer: await page.screenshot() })
  await expect(page.getByText('No barcode or QR code found')).toBeVisible()
  await pick(page, 'Choose file', { name: 'empty.pdf', buffer: Buffer.alloc(0) })
  await expect(page.getByText('The chosen file cannot be read')).toBeVisible()

  const label = await writeBarcode('PART-77/B', { format: 'Code128', scale: 2 })
  const buffer = Buffer.from((await label.image?.arrayBuffer()) ?? [])
  await pick(page, 'Choose photo', { name: 'label.png', buffer })
  await expect(log(page)).toHaveText(['text "PART-77/B"'])

  await button(page, 'a text').click()
  const { symbol } = await writeBarcode('SC-2024-0007', { format: 'Code39' })
  const contract = makePdf(['100 700 200 1 re f', drawBars(symbol)])
  await pick(page, 'Choose file', { name: 'Contract.PDF', buffer: contract })
  await expect(log(page)).toHaveText([/PART/, 'text "SC-2024-0007"'])
})

for (const [name, options, message] of [
  ['refused', { film: 'unused', allowed: false }, /may not be used/],
  ['missing', {}, /no camera/],
] as const) {
  test(`a picture does as well where the camera is ${name}`, async ({ openGallery }) => {
    const page = await openGallery(options)
    await button(page, 'a text').click()
    await expect(page.getByRole('alert')).toHaveText(message)
    const label = await writeBarcode('4006381333931', { format: 'EAN13', scale: 2 })
    const buffer = Buffer.from((await label.image?.arrayBuffer()) ?? [])
    await pick(page, 'Choose photo', { name: 'label.png', buffer })
    await expect(log(page)).toHaveText(['text "4006381333931"'])
  })
}
