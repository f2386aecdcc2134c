import { listMaps, type JsonMap } from '@/core/json'
import { readFields } from '@/core/record-fields'
import { equalsIgnoringCase } from '@/core/text'

const fields = {
  /** Whether recipients must be on file: "0" no, "1" yes, "2" the user decides. */
  send_exists_cust: 'text',
  exists_cust_check_type: 'integer',
  cust_type_range: 'integer',
  /** 1: recipients of others' customers are refused. */
  send_limit: 'integer',
  can_edit_mail: 'flag',
  re_need_sub_note: 'flag',
  /** A mail needs a label. */
  send_need_sub_note: 'flag',
  atta_size_limit: 'integer',
  force_cc_addr: 'text',
  force_bcc_addr: 'text',
  force_inner: 'text',
  atta_limit_type: 'integer',
  cust_info_type: 'integer',
  email_hide_type: 'text',
  cust_mail_hidden: 'flag',
  auto_add_trace: 'flag',
  trace_days: 'integer',
  /** A sent mail is filed under its customer. */
  auto_sended_merger: 'flag',
  merge_to_child: 'flag',
} as const

const ruleFields = {
  send_type: 'text',
  condition: 'integer',
  operator: 'integer',
  condition_value: 'text',
  reviewer: 'text',
  reviewer_name: 'text',
} as const

/** The company's rules for mails. */
export type MailControlSet = ReturnType<typeof parseMailControlSet>

/** When a mail must be approved, and by whom. */
export type MailApprovalRule = ReturnType<typeof parseRule>

export function parseMailControlSet(map: JsonMap) {
  const values = readFields(map, fields)
  return {
    ...values,
    approval_rules: listMaps(map.approval_rules).map(parseRule),
    /** Addresses to which every mail goes too. */
    forcedCc: splitForced(values.force_cc_addr),
    forcedBcc: splitForced(values.force_bcc_addr),
  }
}

export function isForcedCopyAddress({ forcedCc, forcedBcc }: MailControlSet, address: string) {
  return [...forcedCc, ...forcedBcc].some((forced) => equalsIgnoringCase(forced, address))
}

function parseRule(map: JsonMap) {
  const rule = readFields(map, ruleFields)
  return {
    ...rule,
    send_type: rule.send_type ?? '',
    operator: rule.operator ?? 0,
    reviewer: rule.reviewer ?? '',
    reviewer_name: rule.reviewer_name ?? '',
  }
}

function splitForced(addresses: string | null) {
  return (addresses ?? '')
    .split(',')
    .map((address) => address.trim())
    .filter(Boolean)
}
