import { createApp } from 'vue'
import { startTheme } from '@/ui/theme'
import LongList from './LongList.vue'

/** Pixels in one frame: twice as fast as a hard flick. */
const speed = 300

const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))

/** Scrolls through a list from its first to its last row; answers how long each frame took. */
export async function scrollList(count: number) {
  startTheme()
  const app = createApp(LongList, { count })
  const root = app.mount('#app').$el as HTMLElement
  const scroller = root.querySelector('.scroller')
  if (!scroller) throw new Error('The list does not scroll')
  while (scroller.scrollHeight < count * 50) await nextFrame()

  const frames: number[] = []
  let before = await nextFrame()
  while (scroller.scrollTop + scroller.clientHeight < scroller.scrollHeight - 1) {
    scroller.scrollTop += speed
    const now = await nextFrame()
    frames.push(now - before)
    before = now
  }
  if (!root.textContent.includes(`SC-2026-${count - 1}`)) throw new Error('The last row is missing')
  app.unmount()
  return frames
}
