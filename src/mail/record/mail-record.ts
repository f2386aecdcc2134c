import { isTrue, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import { readFields, writeFields, type FieldValues } from '@/core/record-fields'
import type { MailAttachment } from './mail-attachment'

/** The boxes that every user has, as `group_id` names them; a positive one is that of a customer. */
export const boxIds = {
  inbox: 0,
  toBeSent: -1,
  sent: -2,
  drafts: -3,
  deleted: -4,
  /** Deleted from there, too. */
  destroyed: -5,
} as const

/** Where a written mail stands, as `approve_status` names it. */
export const approval = { none: '0', waiting: '1', passed: '2', returned: '3' } as const

const fields = {
  id: 'integer',
  parent_id: 'integer',
  /** The mail that this one was made from; its attachments are kept there. */
  origin_id: 'integer',
  /** The mail that this one answers. */
  re_origin_id: 'integer',
  /** The mail that this one forwards. */
  dist_origin_id: 'integer',
  /** "0": received; "1": written here. */
  in_out: 'text',
  subject: 'text',
  from_addr: 'text',
  reply_addr: 'text',
  to_addr: 'text',
  cc_addr: 'text',
  bcc_addr: 'text',
  file_size: 'integer',
  /** The address of the account that it came to or leaves from. */
  account: 'text',
  priority: 'integer',
  received_at: 'date',
  sent_at: 'date',
  created_at: 'date',
  from_type: 'integer',
  from_src: 'text',
  origin_op_code: 'text',
  charset: 'text',
  /** "0": the body is HTML; "1": plain text. */
  content_type: 'text',
  /** "1": it has attachments. */
  attached: 'text',
  /** The server's name for the file with the body. */
  file_guid: 'text',
  op_code: 'text',
  inner_op_code: 'text',
  group_id: 'integer',
  cust_id: 'integer',
  customer_code: 'text',
  customer_name: 'text',
  customer_short_name: 'text',
  country: 'text',
  continent: 'text',
  cust_from_src: 'text',
  buss_type: 'text',
  cust_grade: 'text',
  cust_op_code: 'text',
  group_type: 'integer',
  contact_id: 'integer',
  cust_box_id: 'integer',
  cust_forbid: 'flag',
  handle_at_server: 'flag',
  read: 'flag',
  forwarded: 'text',
  replied: 'text',
  sent_in: 'text',
  sent: 'text',
  reminded: 'text',
  traced: 'text',
  notified: 'text',
  notify_type: 'text',
  trace_date: 'date',
  has_content: 'flag',
  mail_color: 'integer',
  remind_time: 'date',
  remind_info: 'text',
  remind_no_reply: 'text',
  note_content: 'text',
  note_color: 'integer',
  approve_level: 'integer',
  /** One of `approval`. */
  approve_status: 'text',
  approve_op_code: 'text',
  last_date: 'date',
  sort_id: 'integer',
  read_count: 'integer',
  track_read: 'flag',
  modify_mail_id: 'integer',
  message_id: 'text',
  head: 'text',
  body_brief: 'text',
} as const

/** A mail as the server keeps it; its body is a file of its own. */
export interface MailRecord extends FieldValues<typeof fields> {
  /** Known only where a screen has loaded them. */
  attachments?: MailAttachment[]
}

export const hasCustomer = ({ cust_id }: MailRecord) => (cust_id ?? 0) >= 1
export const isPinned = ({ sort_id }: MailRecord) => (sort_id ?? 0) < 0

/** One that was written here has never been received. */
export const shownDateOf = ({ received_at, sent_at, created_at }: MailRecord) =>
  received_at ?? sent_at ?? created_at

export function parseMailRecord(map: JsonMap): MailRecord {
  // The three truth values are sent in more than one form.
  const read = map.read === '1'
  const has_content = isTrue(map.has_content)
  const track_read = isTrue(map.track_read)
  return readFields({ ...map, read, has_content, track_read }, fields)
}

export function mailRecordToMap(record: MailRecord): JsonMap {
  return { ...writeFields(record, fields), read: record.read ? '1' : '0' }
}

export function newMailRecord(): MailRecord {
  return { ...readFields({}, fields), file_guid: newDatedGuid() }
}
