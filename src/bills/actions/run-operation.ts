import { translateKey } from '@/core/translations'
import { showErrorToast, showInfoToast } from '@/ui/overlay'

/**
 * Does what the user has asked for and tells him how it ended. When the operation answers false, the server's own message
 * has been shown.
 */
export async function runOperation(operation: () => Promise<unknown>, success = 'common.success') {
  try {
    if ((await operation()) !== false) showInfoToast(translateKey(success))
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    // Nobody waits any more for what ended with the sign-out.
    if (message) showErrorToast(translateKey('common.failed') + message)
  }
}
