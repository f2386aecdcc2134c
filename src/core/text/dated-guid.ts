import { formatDateText } from '@/core/dates'

/** A new id of a record: the day, then random digits. */
export function newDatedGuid() {
  return (formatDateText(new Date()) + crypto.randomUUID()).replaceAll('-', '')
}
