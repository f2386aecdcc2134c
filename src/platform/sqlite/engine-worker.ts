import { DamagedDatabase } from './damaged-database'
import type { EngineCall } from './engine'

export interface EngineAnswer {
  result?: unknown
  error?: string
  /** Nothing that this engine opens will ever work again. */
  filesLost?: boolean
  isDamage?: boolean
}

/** The engine in a worker of its own, where it may wait for files without stopping the page. */
class EngineWorker {
  private readonly worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  private answer: (answer: EngineAnswer) => void = () => {}
  private failure: EngineAnswer | undefined

  constructor() {
    this.worker.addEventListener('message', ({ data }) => this.answer(data))
    // The script did not load: nobody will ever answer.
    this.worker.addEventListener('error', ({ message }) => {
      this.failure = { error: message || 'The database engine does not start' }
      this.answer(this.failure)
    })
  }

  /** Waits for the answer to the one before. */
  ask(call: EngineCall): Promise<EngineAnswer> {
    return new Promise((resolve) => {
      if (this.failure) return resolve(this.failure)
      this.answer = resolve
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a worker has no origin
      this.worker.postMessage(call)
    })
  }

  end() {
    this.worker.terminate()
  }
}

export function engineInWorker() {
  let engine = new EngineWorker()
  let last: Promise<unknown> = Promise.resolve()

  async function carryOut(call: EngineCall) {
    let answer = await engine.ask(call)
    if (answer.filesLost) {
      // iPhones can take the files from an app in the background, and only a new worker gets them again.
      engine.end()
      engine = new EngineWorker()
      answer = await engine.ask(call)
    }
    if (answer.isDamage) throw new DamagedDatabase(answer.error)
    if (answer.error !== undefined) throw new Error(answer.error)
    return answer.result
  }

  return (call: EngineCall) => {
    const result = last.then(() => carryOut(call))
    last = result.catch(() => {})
    return result
  }
}
