/**
 * iOS lays the keyboard over the page and pushes the page upwards. The layouts learn how much is covered, and the
 * page is put back, so that footers and sheets stand on the keyboard and the title bar stays where it is.
 */
export function followKeyboard() {
  const visible = window.visualViewport
  if (!visible) return
  let keyboardHeight = 0
  visible.addEventListener('resize', () => {
    const page = document.documentElement
    // Zooming in makes both sides smaller, the keyboard only the height.
    const visibleHeight = visible.height * (page.clientWidth / visible.width)
    const covered = Math.round(page.clientHeight - visibleHeight)
    // Less than this is the browser's own bar.
    keyboardHeight = covered > 100 ? covered : 0
    page.style.setProperty('--keyboard-height', `${keyboardHeight}px`)
    if (!keyboardHeight) return
    window.scrollTo(0, 0)
    document.activeElement?.scrollIntoView({ block: 'nearest' })
  })
  // A tap on the next field pushes the page up again, while the keyboard stays as high as it is.
  visible.addEventListener('scroll', () => {
    if (keyboardHeight && visible.offsetTop) window.scrollTo(0, 0)
  })
}
