/*
 * Runs the engine in the worker and posts one answer per call. Errors become text and flags, from
 * which the page's side picks its reaction.
 */
import { DamagedDatabase } from './damaged-database'
import { areFilesLost, callEngine, SqliteEngine, type EngineCall } from './engine'
import type { EngineAnswer } from './engine-worker'

/**
 * Started once; each call waits for it, so a failed start is answered as an error too.
 */
const starting = SqliteEngine.start()

self.addEventListener('message', async ({ data }: MessageEvent<EngineCall>) => {
  const answer = await starting
    .then((engine) => callEngine(engine, data))
    .then(
      (result): EngineAnswer => ({ result }),
      (error: unknown): EngineAnswer => ({
        error: error instanceof Error ? error.message : String(error),
        filesLost: areFilesLost(error),
        isDamage: error instanceof DamagedDatabase,
      }),
    )
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a worker has no windows
  self.postMessage(answer)
})
