import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'

/** In milliseconds. */
export const times = {
  /** From the end of a connection to the next attempt. */
  reconnect: 5000,
  /** After so long without a receipt a message has failed. */
  receipt: 5000,
  /** After so long in the background the connection may be dead without knowing it. */
  sleep: 30_000,
  /** From the moment when messages are shown until the server is told that they were read. */
  read: 500,
}

export const pause = (duration: number) => new Promise((resolve) => setTimeout(resolve, duration))

/** Runs until the server answers: the first requests after its restart may fail, too. */
export async function persist(operation: () => Promise<unknown>, isOver: () => boolean) {
  while (!isOver()) {
    try {
      await operation()
      return
    } catch (error) {
      debugLog(error)
      // What the server refuses it would refuse again.
      if (!(error instanceof RequestError) || !(error.status || error.cause)) return
      await pause(times.reconnect)
    }
  }
}
