import { watch } from 'vue'
import { signInHolder } from './sign-in-holder'

/** What comes from outside the app waits until somebody is signed in. */
export function whenSignedIn() {
  return new Promise<void>((resolve) => {
    const stop = watch(
      () => signInHolder.state === 'SignedIn',
      (isSignedIn) => {
        if (!isSignedIn) return
        resolve()
        queueMicrotask(() => stop())
      },
      { immediate: true },
    )
  })
}
