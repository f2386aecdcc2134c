import type { ReadAnswer, ReadCall } from './worker'

/** Rest between two pictures of a film, so that reading leaves the phone time and battery. */
const pause = 60

/** Reads bar and QR codes in a worker, which lives until the reader is closed. */
export class CodeReader {
  private readonly worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  /** Ends the calls that still wait for an answer. */
  private readonly waiting = new Set<(reason: unknown) => void>()
  private closed = false

  constructor() {
    this.worker.addEventListener('error', ({ message }) => this.close(message))
  }

  /** Gives the text of each code that a film shows, again and again while it is in sight. */
  async *readFilm(film: HTMLVideoElement): AsyncGenerator<string> {
    while (!this.closed) {
      await new Promise((resolve) => film.requestVideoFrameCallback(resolve))
      // The first pictures of a camera cannot be copied yet.
      const picture = await createImageBitmap(film).catch(() => undefined)
      const text = picture && (await this.read(picture, { tryHarder: false }))
      if (text !== undefined) yield text
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
  }

  /** The text of a code in a picture or a PDF document, or nothing. Fails when the file is neither. */
  async readBarcodeFromFile(file: File): Promise<string | undefined> {
    if (!/\.pdf$/i.test(file.name)) return this.readStill(file)
    const { drawPages } = await import('./pdf-pages')
    for await (const page of drawPages(file)) {
      const text = await this.readStill(page)
      if (text !== undefined) return text
    }
    return undefined
  }

  close(reason = 'The reader is closed') {
    this.closed = true
    this.worker.terminate()
    for (const stop of this.waiting) stop(new Error(reason))
  }

  private async readStill(source: ImageBitmapSource) {
    return this.read(await createImageBitmap(source), { tryHarder: true })
  }

  /** A film shows the code again in a moment; a still picture is worth four times the work. */
  private async read(picture: ImageBitmap, { tryHarder }: { tryHarder: boolean }) {
    if (this.closed) throw new Error('The reader is closed')
    const { port1, port2 } = new MessageChannel()
    const call: ReadCall = { picture, tryHarder, port: port2 }
    const answer = await new Promise<ReadAnswer>((resolve, reject) => {
      this.waiting.add(reject)
      port1.addEventListener('message', ({ data }) => {
        this.waiting.delete(reject)
        // Open ones stay in memory, and a film needs many.
        port1.close()
        resolve(data)
      })
      port1.start()
      this.worker.postMessage(call, [picture, port2])
    })
    if ('error' in answer) throw new Error(answer.error)
    return answer.text
  }
}
