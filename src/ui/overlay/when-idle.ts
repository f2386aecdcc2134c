import { watch } from 'vue'
import { pause } from '@/core/pause'
import { overlay } from './index'

/** So long a page may take to close when its work is done, in milliseconds. */
const CLOSING_TIME = 300

/**
 * What comes from outside the app waits until no work runs: the page that waits for it closes then, with all that lies
 * above it.
 */
export async function whenIdle() {
  while (overlay.isBusy) {
    await new Promise((resolve) => watch(() => overlay.isBusy, resolve, { once: true }))
    await pause(CLOSING_TIME)
  }
}
