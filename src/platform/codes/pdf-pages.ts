import { getDocument, PDFWorker } from 'pdfjs-dist/legacy/build/pdf.mjs'
import Worker from 'pdfjs-dist/legacy/build/pdf.worker.mjs?worker'
import faxDecoder from 'pdfjs-dist/wasm/jbig2.wasm?url'
import jpeg2000Decoder from 'pdfjs-dist/wasm/openjpeg.wasm?url'

/** Sharp enough for the finest bars: 216 dots an inch. */
const scale = 3
const longestSide = 4096

/** Scanned pages need a decoder for their pictures. */
class Decoders {
  private readonly addresses: Record<string, string> = {
    'jbig2.wasm': faxDecoder,
    'openjpeg.wasm': jpeg2000Decoder,
  }

  async fetch({ filename }: { filename: string }) {
    const address = this.addresses[filename]
    if (!address) throw new Error(`${filename} is not packaged`)
    return new Uint8Array(await (await fetch(address)).arrayBuffer())
  }
}

/** Draws the pages of a PDF document one after the other, as long as somebody asks for the next. */
export async function* drawPages(file: Blob) {
  const port = new Worker()
  const worker = PDFWorker.create({ port })
  const loading = getDocument({
    data: await file.arrayBuffer(),
    worker,
    isEvalSupported: false,
    useWorkerFetch: false,
    BinaryDataFactory: Decoders,
  })
  try {
    const pdf = await loading.promise
    for (let number = 1; number <= pdf.numPages; number++) {
      const page = await pdf.getPage(number)
      const { width, height } = page.getViewport({ scale: 1 })
      const viewport = page.getViewport({
        scale: Math.min(scale, longestSide / Math.max(width, height)),
      })
      const canvas = document.createElement('canvas')
      canvas.width = viewport.width
      canvas.height = viewport.height
      await page.render({ canvas, viewport }).promise
      yield canvas
      page.cleanup()
    }
  } finally {
    await loading.destroy()
    worker.destroy()
    port.terminate()
  }
}
