import { onMounted, onUnmounted } from 'vue'
import { debugLog } from '@/core/log'
import { freeOrientation, lockPortrait } from '@/platform/screen-orientation'

/** For a page that makes sense only on an upright screen: the screen doesn't turn as long as the page is open. */
export function usePortrait() {
  onMounted(() => lockPortrait().catch(debugLog))
  onUnmounted(() => freeOrientation().catch(debugLog))
}
