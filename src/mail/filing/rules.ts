/*
 * Reads two kinds of rules from JSON and tells whether a mail fits them: merge rules file it under
 * a customer, distribute rules pass it on to colleagues. Both end in one comparison, which picks a
 * text of the mail by the rule's condition and holds it against the rule's value. Distribute rules
 * first try a few plain yes-or-no tests that need no value. Once such a rule fits, its codes are
 * looked up among the known users.
 */
import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { PickOption } from '@/ui/sheets'
import { readFields } from '@/core/record-fields'
import { hasCustomer, type MailRecord } from '../record/mail-record'

const mergeFields = {
  id: 'integer',
  condition: 'integer',
  operator: 'integer',
  value: 'text',
  cust_id: 'integer',
  link_id: 'integer',
  box_id: 'integer',
  inner_op_code: 'text',
} as const

/**
 * op_codes is not listed because it is an array; parseMailDistributeRule reads it by itself.
 */
const distributeFields = {
  id: 'integer',
  condition: 'integer',
  operator: 'integer',
  rule_value: 'text',
  /** "0": one user; "1": several. */
  dest_type: 'text',
  op_code: 'text',
} as const

/** Under which customer a mail belongs. */
export type MailMergeRule = ReturnType<typeof parseMailMergeRule>
/** Who gets a mail. */
type MailDistributeRule = ReturnType<typeof parseMailDistributeRule>

export const parseMailMergeRule = (map: JsonMap) => readFields(map, mergeFields)

/** The customer that an address belongs to. */
export async function findMergeRule(session: UserSession, email: string, merge_to_child: boolean) {
  // An empty answer is passed on as it is, so callers have to check for a rule before they use
  // one.
  const data = { email, merge_to_child }
  const answer = await session.loadData('mail/get-merge-rule', { data })
  return answer && parseMailMergeRule(answer)
}

export function parseMailDistributeRule(map: JsonMap) {
  // Renamed so that both kinds of rules can be compared alike. A missing value becomes an empty
  // text, not null: with operator 0 such a rule fits every mail, whereas a merge rule without a
  // value fits none.
  const { rule_value, ...rule } = readFields(map, distributeFields)
  const op_codes = Array.isArray(map.op_codes) ? map.op_codes.map(textOf) : []
  return { ...rule, value: rule_value ?? '', op_codes }
}

type RuleText = (mail: MailRecord) => string | null | Promise<string | null>

/** What both kinds of rules look at, by their condition. */
const ruleTexts: Record<number, RuleText> = {
  0: ({ subject }) => subject,
  1: ({ from_addr }) => from_addr,
  2: ({ reply_addr }) => reply_addr,
  3: ({ group_type }) => ruleDictionaryCaption('DictCustType', textOf(group_type)),
  4: ({ country }) => ruleDictionaryCaption('DictCountry', country),
  5: ({ continent }) => continent,
  6: ({ cust_grade }) => ruleDictionaryCaption('DictCustGrade', cust_grade),
  7: ({ cust_from_src }) => ruleDictionaryCaption('DictCustFromSrc', cust_from_src),
  8: ({ buss_type }) => ruleDictionaryCaption('DictBussType', buss_type),
  9: ({ account }) => account,
}

/**
 * Numbers 10 and 11 mean something else in distributeTests, so these two entries must stay out of
 * the shared table.
 */
const mergeTexts: Record<number, RuleText> = {
  ...ruleTexts,
  10: ({ customer_code }) => customer_code,
  11: ({ note_content }) => note_content,
}

const distributeTests: Record<number, (mail: MailRecord) => boolean> = {
  10: (mail) => !hasCustomer(mail),
  11: hasCustomer,
  99: () => true,
}

export function fitsMergeRule(rule: MailMergeRule, mail: MailRecord) {
  return compareRuleValue(rule, mail, mergeTexts)
}

export async function fitsDistributeRule(rule: MailDistributeRule, mail: MailRecord) {
  // A test found here decides alone, whatever operator and value say. No table has an entry for
  // -1, so a rule without a condition fits nothing.
  const test = distributeTests[rule.condition ?? -1]
  return test ? test(mail) : compareRuleValue(rule, mail, ruleTexts)
}

interface RuleTest {
  condition: number | null
  operator: number | null
  value: string | null
}

async function compareRuleValue(
  { condition, operator, value }: RuleTest,
  mail: MailRecord,
  texts: Record<number, RuleText>,
) {
  const textOfMail = texts[condition ?? -1]
  // Nobody is asked where a mail is filed: without a value a rule would take every one.
  if (!textOfMail || value === null) return false
  // A text that the mail lacks counts as empty. Both sides are lowered, so "COMPLAINT" is found in
  // "Complaint: mugs".
  const text = ((await textOfMail(mail)) ?? '').toLowerCase()
  const wanted = value.toLowerCase()
  // 0 asks whether the text contains the value, 1 whether it equals it; any other operator, or
  // none, never fits.
  if (operator === 0) return text.includes(wanted)
  return operator === 1 && text === wanted
}

/** Rules name what users read, mails the keys behind it. */
async function ruleDictionaryCaption(name: string, key: string | null) {
  if (!key) return ''
  // Where the dictionary or its entry is missing, the key itself is compared, so a rule that names
  // the key can still fit.
  return (await dictionaryCache().loadDictionary(name))?.getDictionaryValueByKey(key) ?? key
}

/** The users whom a rule names, as far as there still are any. */
export async function loadDistributeTargets({
  dest_type,
  op_code,
  op_codes,
}: MailDistributeRule): Promise<PickOption[]> {
  // Any other dest_type names nobody, and the answer is an empty list.
  const codes = dest_type === '0' ? [op_code] : dest_type === '1' ? op_codes : []
  const users = await dictionaryCache().loadDictionary('DictUser')
  // Going through the users rather than the codes keeps the dictionary's order and names a user
  // once, even if the rule repeats his code.
  return (users?.items ?? [])
    .filter(({ key }) => codes.some((code) => equalsIgnoringCase(code, key)))
    .map(({ key, value }) => ({ key, text: value }))
}
