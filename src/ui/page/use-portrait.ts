import { onMounted, onUnmounted } from 'vue'
import { debugLog } from '@/core/log'
import { freeOrientation, lockPortrait } from '@/platform/screen-orientation'
import { screenSize } from '@/ui/theme/screen-size'

/** For a page that would lose its place if a phone turned: the screen stays upright as long as the page is open. */
export function usePortrait() {
  if (!screenSize.isPhone) return
  onMounted(() => lockPortrait().catch(debugLog))
  onUnmounted(() => freeOrientation().catch(debugLog))
}
