import { onUnmounted, ref, type Ref } from 'vue'

/**
 * Makes the place of a frame as high as the page in it; `follow` is called when the frame has loaded. A page may want to
 * be as high as its frame, or higher: it is measured without any height, so the two never drive each other up.
 */
export function useFrameHeight(frame: Ref<HTMLIFrameElement | null>) {
  const height = ref(0)

  function measure() {
    const root = frame.value?.contentDocument?.documentElement
    if (!frame.value || !root) return
    frame.value.style.height = '0'
    height.value = root.scrollHeight
    frame.value.style.height = ''
  }

  const growth = new ResizeObserver(measure)
  onUnmounted(() => growth.disconnect())

  function follow(content: Element) {
    growth.disconnect()
    growth.observe(content)
  }

  return { height, follow }
}
