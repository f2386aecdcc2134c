/*
 * Searches the user's own mails box by box for one with a given body file, and parses the first
 * match into a record.
 */
import { isJsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { buildBoxQuery } from '../boxes/box-query'
import { boxIds, parseMailRecord } from '../record/mail-record'

/** Finds out whether a mail was stored whose answer got lost: no other has that file as its body. */
export async function findMailByBody(
  session: UserSession,
  file_guid: string,
  signal?: AbortSignal,
) {
  // The boxes are asked one after another, so a match among the drafts spares the other two
  // requests.
  for (const group_id of [boxIds.drafts, boxIds.toBeSent, boxIds.sent]) {
    const data = {
      account: null,
      ...buildBoxQuery(undefined, { customer_id: null, op_code: session.userName }),
      group_id,
      date_range: ['', ''],
      create_time_begin: null,
      create_time_end: null,
      page_size: 50,
      page_index: 1,
      last_id: 0,
      un_read: false,
      un_reply: false,
      attached: false,
    }
    const rows = await session.loadDataList('mail/batch-get', { data, signal })
    const mails = rows.map(({ mail }) => mail).filter(isJsonMap)
    const found = mails.find((mail) => mail.file_guid === file_guid)
    if (found) return parseMailRecord(found)
  }
  return undefined
}
