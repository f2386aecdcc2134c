/** In milliseconds. */
export const times = {
  /** From the end of a connection to the next attempt. */
  reconnect: 5000,
  /** After so long without a receipt a message has failed. */
  receipt: 5000,
  /** From the moment when messages are shown until the server is told that they were read. */
  read: 500,
}

export const pause = (duration: number) => new Promise((resolve) => setTimeout(resolve, duration))
