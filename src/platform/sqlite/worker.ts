import { callEngine, SqliteEngine, type EngineCall } from './engine'

const starting = SqliteEngine.start()

self.addEventListener('message', async ({ data }: MessageEvent<EngineCall & { id: number }>) => {
  const answer = await starting
    .then((engine) => callEngine(engine, data))
    .then(
      (result) => ({ result }),
      (error: unknown) => ({ error: error instanceof Error ? error.message : String(error) }),
    )
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a worker has no windows
  self.postMessage({ id: data.id, ...answer })
})
