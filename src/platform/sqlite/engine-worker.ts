import type { EngineCall } from './engine'

interface Answer {
  id: number
  result?: unknown
  error?: string
}

/** Starts the engine in a worker of its own, where it may wait for files without stopping the page. */
export function engineInWorker() {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  let lastId = 0
  let failure: Error | undefined

  worker.addEventListener('message', ({ data }: MessageEvent<Answer>) => {
    const call = waiting.get(data.id)
    waiting.delete(data.id)
    if (data.error === undefined) call?.resolve(data.result)
    else call?.reject(new Error(data.error))
  })

  // The script did not load: nobody will ever answer.
  worker.addEventListener('error', ({ message }) => {
    failure = new Error(message || 'The database engine does not start')
    for (const { reject } of waiting.values()) reject(failure)
  })

  return (call: EngineCall) =>
    new Promise<unknown>((resolve, reject) => {
      if (failure) return reject(failure)
      const id = ++lastId
      waiting.set(id, { resolve, reject })
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a worker has no origin
      worker.postMessage({ id, ...call })
    })
}
