import type { App } from 'vue'
import { debugLog, logMessage } from '@/core/log'
import { reportCrash } from '@/platform/crash-reports'

/** Errors that nobody caught: to the crash reports when they run, else to the log file. */
export function catchErrors(app: App) {
  const handle = (error: unknown) => {
    const trace = error instanceof Error ? error.stack : undefined
    debugLog(trace ?? error)
    if (!reportCrash(error)) void logMessage(String(error), trace)
  }
  app.config.errorHandler = handle
  window.addEventListener('error', (event) => handle(event.error ?? event.message))
  window.addEventListener('unhandledrejection', (event) => handle(event.reason))
}
