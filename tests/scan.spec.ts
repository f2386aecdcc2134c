/*
 * Tests the scanner with codes made on the spot. `writeBarcode` yields either a picture file or a
 * grid of modules, and `makeFilm` and `makeScan` turn such a grid into a camera film or a PDF.
 * `openGallery` writes the film first and then launches a browser that takes it for its camera, as
 * the film is named in the launch arguments. The tests then read the page's log, where entries add
 * up in order, and hold on to the camera's stream to see whether it was released.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import type { Browser, Page } from '@playwright/test'
import { prepareZXingModule, writeBarcode, type BarcodeSymbol } from 'zxing-wasm/writer'
import { dialogs } from './dialogs.ts'
import { expect as baseExpect, test as base } from './gallery.ts'

// Reading takes long on a busy machine.
const expect = baseExpect.configure({ timeout: 20_000 })

/**
 * The path is relative to the working directory. Copying into a new Uint8Array gives an
 * ArrayBuffer of exactly the file's length, whereas the buffer behind a Node Buffer may be larger
 * than its content.
 */
const writer = readFileSync('node_modules/zxing-wasm/dist/writer/zxing_writer.wasm')
prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(writer).buffer } })

/** A picture file. */
async function drawCode(text: string, format: 'Code128' | 'Code39' | 'EAN13' | 'UPCA') {
  const { image } = await writeBarcode(text, { format, scale: 2 })
  if (!image) throw new Error(`no ${format} for ${text}`)
  return Buffer.from(await image.arrayBuffer())
}

/** A film that the browser takes for its camera; without a code it shows a grey wall. */
function makeFilm(code: BarcodeSymbol = { width: 0, height: 0, data: new Uint8ClampedArray() }) {
  const [width, height] = [640, 480]
  // Small codes get 8 pixels a module, wide ones 4, so that they fit. A code 95 modules wide takes
  // 380 pixels and starts at (640 - 380) / 2 = 130. Beyond 160 modules `left` would turn negative
  // and rows would run into each other.
  const module = code.width > 50 ? 4 : 8
  const left = Math.floor((width - code.width * module) / 2)
  const top = Math.floor((height - code.height * module) / 2)
  const brightness = Buffer.alloc(width * height, 200)
  for (let y = 0; y < code.height * module; y++) {
    for (let x = 0; x < code.width * module; x++) {
      // The grid has one byte a module, row by row, and dividing by `module` maps a pixel back to
      // it: with 8 pixels a module, x = 17 falls into column 2. 16 and 235 are black and white in
      // the usual video range.
      const light = code.data[Math.floor(y / module) * code.width + Math.floor(x / module)]
      brightness[(top + y) * width + left + x] = light ? 235 : 16
    }
  }
  const head = Buffer.from(`YUV4MPEG2 W${width} H${height} F30:1 Ip A1:1 C420jpeg\n`)
  // In 4:2:0 the two colour planes together have half as many bytes as the brightness, here
  // 153,600; 128 means no colour. The same frame twice makes a still picture.
  const frame = [Buffer.from('FRAME\n'), brightness, Buffer.alloc((width * height) / 2, 128)]
  return Buffer.concat([head, ...frame, ...frame])
}

/**
 * A scanned document as a copier writes it: an empty page, and one that is a fax picture of a code. The table of contents
 * is missing; readers build it themselves.
 */
function makeScan({ data, width }: BarcodeSymbol) {
  // Each bar is two to eight dots wide, and each width has its bits.
  const white = { 2: '0111', 4: '1011', 6: '1110', 8: '10011', 20: '0001000' }
  // These are the standard fax codes for runs of white and black dots. Only the lengths listed can
  // be written, so no bar or gap may exceed four modules; the casts below would hide a longer one
  // from the type checker.
  const black = { 2: '11', 4: '011', 6: '0010', 8: '000101' }
  // One row is enough, since a barcode looks the same all the way down.
  const pattern = Array.from(data.subarray(0, width), (light) => (light ? ' ' : '#')).join('')
  // Pairs each bar with the gap before it, at two dots a module. For `## #` this gives gap 20, bar
  // 4, then gap 2, bar 2: the first bar has no gap after trimming, and 0 falls back to a margin of
  // 20.
  const bars = [...pattern.trim().matchAll(/( *)(#+)/g)].map(([, gap = '', bar = '']) => ({
    gap: (gap.length * 2 || 20) as keyof typeof white,
    bar: (bar.length * 2) as keyof typeof black,
  }))
  // `001` announces a white run and a black run spelled out in full. The example becomes 001
  // 0001000 011, then 001 0111 11.
  const firstLine = bars.map(({ gap, bar }) => `001${white[gap]}${black[bar]}`).join('')
  // A `1` says that a change of colour lies just where it did in the line above. Two bars have
  // four edges, and the end of the line needs one more, which makes five.
  const sameLine = '1'.repeat(bars.length * 2 + 1)
  // The single `1` ends the first line after its last bar. With the 79 repeats this makes the 80
  // rows that the PDF declares.
  const bits = `${firstLine}1${sameLine.repeat(79)}`
  const bytes = bits.match(/.{1,8}/g)?.map((byte) => parseInt(byte.padEnd(8, '0'), 2)) ?? []
  // The sum starts at 20 for the white margin on the right; the example comes to 20 + 24 + 4 = 48
  // dots.
  const columns = bars.reduce((sum, { gap, bar }) => sum + gap + bar, 20)

  // latin1 writes each character code as one byte. UTF-8 would make two of those from 128 up, and
  // `/Length` would no longer fit the picture. The drawing command is padded to 32 characters for
  // the same reason, as the number of digits in `columns` varies.
  return Buffer.from(
    `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 595 842]>>endobj
3 0 obj<</Type/Page/Parent 2 0 R>>endobj
4 0 obj<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</XObject<</Fax 6 0 R>>>>>>endobj
5 0 obj<</Length 32>>stream
${`${columns} 0 0 60 50 600 cm /Fax Do`.padEnd(32)}
endstream endobj
6 0 obj<</Type/XObject/Subtype/Image/Width ${columns}/Height 80/BitsPerComponent 1/ColorSpace/DeviceGray
/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns ${columns}/Rows 80>>/Length ${bytes.length}>>stream
${String.fromCharCode(...bytes)}
endstream endobj
trailer<</Root 1 0 R>>`,
    'latin1',
  )
}

interface Device {
  /** What its camera sees. */
  code?: BarcodeSymbol
  camera?: 'allowed' | 'refused' | 'missing'
}

/**
 * Hands the test a function instead of a page, as each test chooses its own film and camera. Every
 * call launches a browser but writes to the same film file, so a second call within one test would
 * overwrite the first film.
 */
const test = base.extend<{ openGallery(device?: Device): Promise<Page> }>({
  openGallery: async ({ playwright, launchOptions, gallery }, use, testInfo) => {
    const browsers: Browser[] = []
    await use(async ({ code, camera = 'allowed' } = {}) => {
      const film = testInfo.outputPath('film.y4m')
      writeFileSync(film, makeFilm(code))
      const fake = [
        '--use-fake-device-for-media-stream',
        `--use-file-for-fake-video-capture=${film}`,
      ]
      // 'allowed' also answers the permission prompt, 'refused' has the fake camera but nobody to
      // grant it, and 'missing' adds no fake camera at all.
      const args = {
        allowed: [...fake, '--use-fake-ui-for-media-stream'],
        refused: fake,
        missing: [],
      }[camera]
      const browser = await playwright.chromium.launch({
        ...launchOptions,
        args: [...(launchOptions.args ?? []), ...args, `--use-file-for-fake-video-capture=${film}`],
      })
      browsers.push(browser)
      const page = await browser.newPage({
        viewport: { width: 375, height: 667 },
        isMobile: true,
        hasTouch: true,
        // A page that still slides away has the same buttons.
        reducedMotion: 'reduce',
      })
      await page.goto(`${gallery}#scan`)
      return page
    })
    // Runs after the test body, also when that has failed, so no browser is left behind.
    await Promise.all(browsers.map((browser) => browser.close()))
  },
})

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const log = (page: Page) => page.getByRole('list', { name: 'Log' }).getByRole('listitem')

/** What the camera gives, as soon as it is on. */
const filmOf = (page: Page) =>
  page.waitForFunction(() => {
    // Anything falsy keeps the wait going. The result is a handle to the stream itself, which can
    // still be asked for `active` after the video element has gone.
    const film = document.querySelector('video')?.srcObject
    return film instanceof MediaStream && film.active ? film : undefined
  })

/** Nothing can hide a page of a browser without a screen. */
const setVisibility = (page: Page, state: DocumentVisibilityState) =>
  page.evaluate((state) => {
    // The property on the document covers the built-in one. It has to be configurable, or the
    // second call, back to 'visible', would throw.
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
  const page = await openGallery({ code: symbol })
  await button(page, 'a text').click()
  await expect(log(page)).toHaveText(['text "合同 SO-2024-0042"'])

  // Once is enough, even if the code stays in sight because its handler has failed.
  await button(page, 'a failing handler').click()
  await expect(page.getByText('The server did not answer in time.')).toBeVisible()
  await page.getByText('The server did not answer in time.').click()
  const film = await filmOf(page)
  // Time for the code to be read again, if it were going to be. The list below must match entry
  // for entry, so a second "handled" would fail it.
  await page.waitForTimeout(1000)
  await page.goBack()
  await expect(log(page)).toHaveText([/text/, 'handled code 合同 SO-2024-0042', 'left'])
  expect(await film.evaluate((film) => film?.active)).toBe(false)
})

test('a barcode before the camera of a page with tabs', async ({ openGallery }) => {
  const { symbol } = await writeBarcode('4006381333931', { format: 'EAN13' })
  const page = await openGallery({ code: symbol })
  await button(page, 'three tabs').click()
  await expect(log(page)).toHaveText([
    'handled code 4006381333931',
    'closed with code 4006381333931',
  ])
})

test('tabs, a photo, and the app in the background', async ({ openGallery }) => {
  const page = await openGallery()
  await button(page, 'three tabs').click()
  const tab = page.getByRole('tab', { name: 'Business card' })
  // It takes a moment until the camera may change hands.
  await expect(async () => {
    await tab.click()
    await expect(tab).toHaveAttribute('aria-selected', 'true', { timeout: 100 })
  }).toPass()

  await button(page, 'Take photo').click()
  await expect(dialogs(page, { name: 'The photo' })).toBeVisible()
  await page.goBack()
  await button(page, 'Take photo').waitFor()

  const film = await filmOf(page)
  await setVisibility(page, 'hidden')
  // Asked once, without retries: the camera has to be off practically as soon as the page is
  // hidden.
  expect(await film.evaluate((film) => film?.active)).toBe(false)
  await setVisibility(page, 'visible')

  // The old stream has ended, so another photo is possible only if the camera was started again.
  await button(page, 'Take photo').click()
  await button(page, 'Use photo').click()
  await expect(log(page)).toHaveText([
    'handled file image/jpeg with content',
    'closed with file image/jpeg with content',
  ])
})

test('codes in pictures and documents', async ({ openGallery }) => {
  const page = await openGallery()
  await button(page, 'a text').click()
  // A screenshot of the page serves as a picture without a code.
  await pick(page, 'Choose photo', { name: 'wall.png', buffer: await page.screenshot() })
  await expect(page.getByText('No barcode or QR code found')).toBeVisible()
  // The camera has to be running again before the next file is chosen.
  await filmOf(page)
  await pick(page, 'Choose file', { name: 'empty.pdf', buffer: Buffer.alloc(0) })
  await expect(page.getByText('The chosen file cannot be read')).toBeVisible()

  const label = { name: 'label.png', buffer: await drawCode('PART-77/B', 'Code128') }
  await pick(page, 'Choose photo', label)
  await expect(log(page)).toHaveText(['text "PART-77/B"'])

  await button(page, 'a text').click()
  const { symbol } = await writeBarcode('SC-2024-0007', { format: 'Code128' })
  // The extension is in capitals, and the code is on the second page, so neither the name nor the
  // empty first page may end the search.
  await pick(page, 'Choose file', { name: 'Contract.PDF', buffer: makeScan(symbol) })
  await expect(log(page)).toHaveText([/PART/, 'text "SC-2024-0007"'])
})

test('what a phone lets its camera do', async ({ openGallery }) => {
  const page = await openGallery()
  // The track methods are replaced before the scanner opens. `settings` stays in the page, and the
  // handle reads it at the end.
  const settings = await page.evaluateHandle(() => {
    const settings: MediaTrackConstraintSet = {}
    const range = { min: 1, max: 4, step: 0.5 }
    MediaStreamTrack.prototype.getCapabilities = () => ({
      torch: true,
      zoom: range,
      exposureCompensation: { ...range, min: -2 },
      focusMode: ['continuous', 'single-shot'],
    })
    // Each call is merged into the same object, so it ends up with the last value given for every
    // setting.
    MediaStreamTrack.prototype.applyConstraints = async (constraints) => {
      Object.assign(settings, ...(constraints?.advanced ?? []))
    }
    return settings
  })
  await button(page, 'a card').click()

  const light = button(page, 'Tap for light')
  await light.click()
  await expect(light).toHaveAttribute('aria-pressed', 'true')
  await page.getByRole('slider', { name: 'Exposure' }).press('ArrowRight')
  // The film is cut off at its sides: the left edge of the screen is not that of the film.
  await page.locator('video').click({ position: { x: 0, y: 333.5 } })
  await page.locator('video').evaluate((film) => {
    const move = (type: string, pointerId: number, clientX: number) =>
      film.dispatchEvent(new PointerEvent(type, { pointerId, clientX }))
    // Two fingers start 50 apart, move to 100 and then to 150. Three times the distance turns zoom
    // 1 into 3, which is still below the maximum of 4.
    move('pointerdown', 1, 100)
    move('pointerdown', 2, 150)
    move('pointermove', 2, 200)
    move('pointermove', 1, 50)
  })
  // The film of 640 by 480 fills a screen of 375 by 667, so it is scaled to about 889 wide and
  // loses 257 on either side. The left edge of the screen is thus at 257 / 889 = 0.289 of the
  // film, and y is 333.5 / 667 = 0.5.
  expect(await settings.jsonValue()).toEqual({
    torch: true,
    exposureCompensation: 0.5,
    focusMode: 'single-shot',
    pointsOfInterest: [{ x: expect.closeTo(0.289, 2), y: expect.closeTo(0.5, 2) }],
    zoom: 3,
  })
})

// A UPC-A code can also be read as an EAN-13 with a zero in front; the log must show the twelve
// digits as printed.
for (const [camera, message, format, digits] of [
  ['refused', /no access to the camera/, 'EAN13', '4006381333931'],
  ['missing', /No camera found/, 'UPCA', '036000291452'],
] as const) {
  test(`a picture does as well where the camera is ${camera}`, async ({ openGallery }) => {
    const page = await openGallery({ camera })
    await button(page, 'a text').click()
    await expect(page.getByText(message)).toBeVisible()
    const label = { name: 'label.png', buffer: await drawCode(digits, format) }
    await pick(page, 'Choose photo', label)
    await expect(log(page)).toHaveText([`text "${digits}"`])
  })
}
