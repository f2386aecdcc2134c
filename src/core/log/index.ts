import { formatDateText, formatDateTimeText, formatTimeText } from '@/core/dates'
import { files } from '@/platform/files'

const LOG_FOLDER = 'log'
const DAYS_KEPT = 8
const DAY = 24 * 60 * 60 * 1000

let cleanUp: Promise<void> | undefined

/** Writes to the console only. */
export function debugLog(...parts: unknown[]) {
  console.debug(...parts)
}

/** Writes to the log files of the device; a failure is told in the console, never to the caller. */
export async function logMessage(message: string, detail?: string) {
  cleanUp ??= cleanUpOldLogFolders().catch(debugLog)
  const now = new Date()
  const milliseconds = String(now.getMilliseconds()).padStart(3, '0')
  const day = formatDateText(now).replaceAll('-', '')
  const file = `${LOG_FOLDER}/${day}/${formatTimeText(now).replaceAll(':', '')}.log`
  const text = detail === undefined ? message : `${message}\n${detail}`
  try {
    await files.append('documents', file, `${formatDateTimeText(now)}.${milliseconds}: ${text}\n`)
  } catch (error) {
    debugLog('log line not written', error)
  }
}

/** Removes the day folders that are eight or more days old. */
export async function cleanUpOldLogFolders() {
  for (const { name } of await files.list('documents', LOG_FOLDER)) {
    const [, year, month, day] = /^(\d{4})(\d\d)(\d\d)/.exec(name) ?? []
    if (!year) continue
    const age = Date.now() - new Date(Number(year), Number(month) - 1, Number(day)).getTime()
    if (age >= DAYS_KEPT * DAY) await files.remove('documents', `${LOG_FOLDER}/${name}`)
  }
}
