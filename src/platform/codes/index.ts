import type { ReadAnswer, ReadCall } from './worker'

/** Rest between two pictures of a film, so that reading leaves the phone time and battery. */
const pause = 60

/** Reads bar and QR codes in a worker, which lives until the reader is closed. */
export class CodeReader {
  private readonly worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  private readonly life = new AbortController()

  constructor() {
    this.worker.addEventListener('error', ({ message }) => this.life.abort(new Error(message)))
  }

  /** Gives the text of each code that a running film shows, again and again while it is in sight. */
  async *readFilm(film: HTMLVideoElement): AsyncGenerator<string> {
    while (!this.life.signal.aborted) {
      await new Promise((resolve) => film.requestVideoFrameCallback(resolve))
      const text = await this.read(film)
      if (text !== undefined) yield text
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
  }

  /** The text of a code in a picture or a PDF document, or nothing. Fails when the file is neither. */
  async readBarcodeFromFile(file: File): Promise<string | undefined> {
    if (!/\.pdf$/i.test(file.name)) return this.read(file)
    const { drawPages } = await import('./pdf-pages')
    for await (const page of drawPages(file)) {
      const text = await this.read(page)
      if (text !== undefined) return text
    }
    return undefined
  }

  close() {
    this.life.abort()
    this.worker.terminate()
  }

  private async read(source: ImageBitmapSource) {
    const picture = await createImageBitmap(source)
    const { signal } = this.life
    const { port1, port2 } = new MessageChannel()
    const answer = await new Promise<ReadAnswer>((resolve, reject) => {
      signal.throwIfAborted()
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
      port1.addEventListener('message', ({ data }) => resolve(data))
      port1.start()
      const call: ReadCall = { picture, port: port2 }
      this.worker.postMessage(call, [picture, port2])
    })
    if ('error' in answer) throw new Error(answer.error)
    return answer.text
  }
}
