/** A button that shows only a sign tells its name to who points at it. */
export function showButtonNames() {
  document.addEventListener('mouseover', ({ target }) => {
    const button = target instanceof Element && target.closest('button[aria-label]')
    if (button instanceof HTMLElement) button.title = button.ariaLabel ?? ''
  })
}
