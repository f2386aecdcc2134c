import { nextTick } from 'vue'

const textEntry = 'input, textarea, [contenteditable]'

/** Remembers what has the focus. The answer gives it back after the next redraw, unless something new has it. */
export function rememberFocus() {
  const before = document.activeElement
  return async () => {
    await nextTick()
    const now = document.activeElement
    const taken = now && now !== document.body && !now.closest('[inert]')
    if (taken || !(before instanceof HTMLElement)) return
    // On a touch screen this would bring the keyboard up again.
    if (before.matches(textEntry) && window.matchMedia('(pointer: coarse)').matches) return
    before.focus({ preventScroll: true })
  }
}
