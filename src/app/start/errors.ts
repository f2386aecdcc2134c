import type { App } from 'vue'
import { debugLog, logMessage } from '@/core/log'
import { RequestError } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { reportCrash } from '@/platform/crash-reports'
import { StorageFullError } from '@/platform/files'
import { showFailure } from '@/ui/overlay'

/** Why a part of the app did not come. */
const loadErrors = new WeakSet<object>()

/**
 * Errors that nobody caught: to the crash reports when they run, else to the log file. What the server refused, or a full
 * device, is no fault of the app, and the user waits for an answer.
 */
export function catchErrors(app: App) {
  const handle = (error: unknown) => {
    const isElsewhere = error instanceof RequestError || error instanceof StorageFullError
    if (isElsewhere || (error instanceof Error && loadErrors.has(error))) return showFailure(error)
    const trace = error instanceof Error ? error.stack : undefined
    debugLog(trace ?? error)
    if (!reportCrash(error)) void logMessage(String(error), trace)
  }
  app.config.errorHandler = handle
  window.addEventListener('error', (event) => handle(event.error ?? event.message))
  window.addEventListener('unhandledrejection', (event) => handle(event.reason))
  // The host is off, or has a newer version by now. Whoever waits for the part shows this message, and no address of a file.
  window.addEventListener('vite:preloadError', ({ payload }) => {
    debugLog(payload.message)
    payload.message = translateKey('common.load_failed_reload')
    loadErrors.add(payload)
  })
}
