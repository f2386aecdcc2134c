/*
 * Reads the packaged release notes and turns each entry into the object that the page for one
 * version takes as its arguments. Content that is not an array gives an empty list; a failure is
 * thrown with a translated message and its cause.
 */
import { parseDateTimeValue } from '@/core/dates'
import { isJsonMap, textOf } from '@/core/json'
import { locale, translateKey } from '@/core/translations'
import { readPackagedFile } from '@/core/translations/tables'
import { VersionHistoryEntry } from '../page-args'

/** The release notes that come with the app. */
export async function loadVersionHistory() {
  try {
    const entries = await readPackagedFile('assets/data/version_history.json')
    return Array.isArray(entries) ? entries.map(parseEntry) : []
  } catch (error) {
    throw new Error(translateKey('common.version_history_fetch_error'), { cause: error })
  }
}

function parseEntry(entry: unknown) {
  const { version, published_at, description, description_en } = isJsonMap(entry) ? entry : {}
  // False or empty text falls through to the general description below.
  const english = locale.languageCode === 'en' && textOf(description_en)
  return new VersionHistoryEntry(
    textOf(version),
    parseDateTimeValue(published_at),
    english || textOf(description),
  )
}
