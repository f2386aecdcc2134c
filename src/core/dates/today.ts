import { shallowRef } from 'vue'

/** The day that it is; changes while the app is open overnight. */
export const today = shallowRef(new Date())

// A timer for midnight itself would be late by as long as the phone has slept.
setInterval(() => {
  const now = new Date()
  if (now.toDateString() !== today.value.toDateString()) today.value = now
}, 30_000)
