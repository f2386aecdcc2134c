// A camera that sees what a test holds before it.
import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { prepareZXingModule, writeBarcode } from 'zxing-wasm/writer'

const writer = readFileSync('node_modules/zxing-wasm/dist/writer/zxing_writer.wasm')
// The writer gets its binary from disk, before the first code is written, and has nothing to
// fetch. The path counts from the directory in which the tests are started.
prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(writer).buffer } })

/** Gives the browser of the page such a camera. Answers what shows it a code. */
export async function installCamera(page: Page) {
  // Runs in the browser before the page's own scripts, so the camera has to be installed before
  // the app is opened.
  await page.addInitScript(() => {
    const wall = document.createElement('canvas')
    Object.assign(wall, { width: 640, height: 480 })
    const picture = new Image()
    const draw = () => {
      const context = wall.getContext('2d')
      if (!context) return
      context.fillStyle = '#ccc'
      context.fillRect(0, 0, wall.width, wall.height)
      const { width, height } = picture
      // The width is 0 until a picture has loaded, which leaves the bare wall. A code of 200 by
      // 200 lands at 220, 140.
      if (width) context.drawImage(picture, (640 - width) / 2, (480 - height) / 2)
    }
    // A canvas stream gives a new frame when something is drawn, so the wall is redrawn even if
    // nothing changed.
    setInterval(draw, 50)
    Object.assign(window, { cameraPicture: picture })
    navigator.mediaDevices.getUserMedia = async () => wall.captureStream(20)
  })
  return async (text: string) => {
    const { image } = await writeBarcode(text, { format: 'QRCode', scale: 8 })
    if (!image) throw new Error(`no code for ${text}`)
    const data = Buffer.from(await image.arrayBuffer()).toString('base64')
    await page.evaluate((source) => {
      const { cameraPicture } = window as unknown as { cameraPicture: HTMLImageElement }
      cameraPicture.src = source
    }, `data:image/png;base64,${data}`)
  }
}
