import { prepareZXingModule, readBarcodes, type Position, type ReadResult } from 'zxing-wasm/reader'
import engineAddress from 'zxing-wasm/reader/zxing_reader.wasm?url'

export interface ReadCall {
  picture: ImageBitmap
  tryHarder: boolean
  /** Gets the answer. */
  port: MessagePort
}

export type ReadAnswer = { text: string | undefined } | { error: string }

/** iPhones draw nothing on a larger canvas. */
const longestSide = 4096

void prepareZXingModule({
  overrides: { locateFile: () => engineAddress },
  fireImmediately: true,
})

self.addEventListener('message', async ({ data }: MessageEvent<ReadCall>) => {
  const answer: ReadAnswer = await readCode(data).then(
    (text) => ({ text }),
    (error: unknown) => ({ error: String(error) }),
  )
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a port leads to no window
  data.port.postMessage(answer)
})

/** The text of the code nearest to the middle: a label often carries several. */
async function readCode({ picture, tryHarder }: ReadCall) {
  const pixels = pixelsOf(picture)
  const codes = await readBarcodes(pixels, { textMode: 'Plain', tryHarder })
  const offset = ({ topLeft, bottomRight }: Position) =>
    Math.hypot(topLeft.x + bottomRight.x - pixels.width, topLeft.y + bottomRight.y - pixels.height)
  const [nearest] = codes.toSorted((a, b) => offset(a.position) - offset(b.position))
  return nearest && readLabel(nearest)
}

/** Labels of North America have twelve digits. The reader puts a 0 before them, and nothing is known by that number. */
const readLabel = ({ symbology, text }: ReadResult) =>
  symbology === 'EANUPC' ? text.replace(/^0(?=\d{12}$)/, '') : text

function pixelsOf(picture: ImageBitmap) {
  const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height))
  const width = Math.ceil(picture.width * scale)
  const height = Math.ceil(picture.height * scale)
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('The picture is too large')
  // What is transparent would turn black, and black codes with it.
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.drawImage(picture, 0, 0, width, height)
  picture.close()
  return context.getImageData(0, 0, width, height)
}
