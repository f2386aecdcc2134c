import { shallowRef } from 'vue'

/** The day that it is; changes while the app is open overnight. */
export const today = shallowRef(new Date())

function lookAtClock() {
  const now = new Date()
  if (now.toDateString() !== today.value.toDateString()) today.value = now
}

// A timer for midnight itself would be late by as long as the phone has slept.
setInterval(lookAtClock, 30_000)
// Whoever loads anew because the app has come back asks for the right day.
globalThis.document?.addEventListener('visibilitychange', lookAtClock, { capture: true })
