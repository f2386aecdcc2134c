import { debugLog } from '@/core/log'

let lastWrite: Promise<void> = Promise.resolve()

/** Keeps what the server has sent for the next start. Nobody waits for it, and a failure only means to ask again then. */
export function writeInBackground(write: () => Promise<void>) {
  lastWrite = lastWrite
    .then(write)
    .catch((error: unknown) => debugLog('writeInBackground: ', error))
}

/** To be awaited before what was written is read. */
export function backgroundWrites() {
  return lastWrite
}
