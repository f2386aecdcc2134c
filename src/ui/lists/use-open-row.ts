import { computed, onUnmounted, shallowRef, watch, type Ref } from 'vue'

/** The one row whose buttons are shown. */
const openRow = shallowRef<symbol>()

type ElementRef = Readonly<Ref<HTMLElement | null>>

/** Whether a row shows its buttons. It does when the keyboard reaches them, and until something else is used. */
export function useOpenRow(row: ElementRef, content: ElementRef, buttons: ElementRef) {
  const id = Symbol('row')
  const isOpen = computed(() => openRow.value === id)

  function showButtons() {
    openRow.value = id
  }

  function closeSlidableItem() {
    if (!isOpen.value) return
    openRow.value = undefined
    takeFocusBack()
  }

  /** Nothing stays focused that one doesn't see. */
  function takeFocusBack() {
    if (!buttons.value?.contains(document.activeElement)) return
    const isLink = content.value?.tabIndex === 0
    const inner = 'a, button, input, [tabindex]'
    const control = isLink ? undefined : content.value?.querySelector<HTMLElement>(inner)
    ;(control ?? content.value)?.focus({ preventScroll: true })
  }

  function closeUnlessInside(target: EventTarget | null) {
    if (target instanceof Node && !row.value?.contains(target)) closeSlidableItem()
  }

  watch(isOpen, (isNow, _before, onCleanup) => {
    if (!isNow) return
    const life = new AbortController()
    const options = { capture: true, signal: life.signal }
    document.addEventListener('pointerdown', ({ target }) => closeUnlessInside(target), options)
    // The finger on the row scrolls the list.
    document.addEventListener('pointercancel', closeSlidableItem, options)
    onCleanup(() => life.abort())
  })
  onUnmounted(closeSlidableItem)

  return {
    isOpen,
    showButtons,
    closeSlidableItem,
    takeFocusBack,
    openForKeyboard({ target }: FocusEvent) {
      if (target instanceof Element && target.matches(':focus-visible')) showButtons()
    },
    closeAfterKeyboard: ({ relatedTarget }: FocusEvent) => closeUnlessInside(relatedTarget),
  }
}
