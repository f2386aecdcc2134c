import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { RequestError } from '@/core/requests'

/** In milliseconds. */
export const times = {
  /** From the end of a connection to the next attempt. */
  reconnect: 5000,
  /** So long a message waits for a connection that has just ended. */
  connection: 10_000,
  /** At most so long between two attempts to get what was missed. */
  patience: 120_000,
  /** After so long without a receipt a message has failed. */
  receipt: 5000,
  /** After so long in the background the connection may be dead without knowing it. */
  sleep: 30_000,
  /** From the moment when messages are shown until the server is told that they were read. */
  read: 500,
}

/** Runs until the server answers, ever less often: the first requests after its restart may fail, too. */
export async function persist(operation: () => Promise<unknown>, isOver: () => boolean) {
  for (let delay = times.reconnect; !isOver(); delay = Math.min(2 * delay, times.patience)) {
    try {
      await operation()
      return
    } catch (error) {
      debugLog(error)
      if (!(error instanceof RequestError)) return
      // What the server refuses it would refuse again.
      if (error.status ? error.status < 500 : !error.cause) return
      await pause(delay)
    }
  }
}
