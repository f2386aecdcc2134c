import { equalsIgnoringCase } from '@/core/text'
import { asQuestion, translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { MailApprovalRule } from '../accounts/control-set'
import { bareAddresses } from '../mime/addresses'
import type { MailRecord } from '../record/mail-record'

/** What rules look at besides a mail's record. */
export interface MailContent {
  text?: string
  /** Those with a `contentId` are pictures of the body. */
  attachments: readonly { name: string; contentId?: string }[]
}

/** What a rule looks at: several texts, of which one must match. */
type Subject = (
  mail: MailRecord,
  content: MailContent,
  rule: MailApprovalRule,
) => (string | null | undefined)[] | Promise<(string | null | undefined)[]>

const CUSTOMER_TYPE = 20

/** By the `condition` of the rule. 0, always, and 1, the user decides, look at nothing. */
const subjects: Record<number, Subject> = {
  2: ({ account }) => [account],
  3: ({ to_addr }, _, { operator }) => (operator === 1 ? bareAddresses(to_addr) : [to_addr]),
  10: ({ subject }) => [subject],
  11: ({ note_content }) => [note_content],
  [CUSTOMER_TYPE]: async ({ group_type }) =>
    group_type === null ? [] : [await captionOf('DictCustType', `${group_type}`)],
  21: async ({ cust_grade }) =>
    cust_grade ? [(await captionOf('DictCustGrade', cust_grade)) || cust_grade] : [],
  30: (_, { attachments }) =>
    attachments.filter(({ contentId }) => !contentId).map(({ name }) => name),
  40: (_, { text }) => [text],
}

const operators: Record<number, (text: string, value: string) => boolean> = {
  0: (text, value) => text.includes(value),
  1: equalsIgnoringCase,
}

/** The rule by which a mail must be approved before it leaves, if there is one. */
export async function findMatchingApprovalRule(
  rules: readonly MailApprovalRule[],
  mail: MailRecord,
  content: MailContent,
): Promise<MailApprovalRule | undefined> {
  for (const rule of rules) {
    if (!rule.send_type.includes('0')) continue
    // Whatever the user answers, no other rule counts any more.
    if (rule.condition === 1) return (await userWantsApproval()) ? rule : undefined
    if (rule.condition === 0 || (await matches(rule, mail, content))) return rule
  }
  return undefined
}

async function matches(rule: MailApprovalRule, mail: MailRecord, content: MailContent) {
  const { condition, operator, condition_value: value } = rule
  const test = operators[operator]
  // A rule that doesn't say what it looks for would hold up every mail.
  if (value === null || !test) return false
  const texts = (await subjects[condition ?? -1]?.(mail, content, rule)) ?? []
  // A rule can be for customers without a type; what else is empty never matches.
  const found = texts.filter((text) => text || condition === CUSTOMER_TYPE)
  return found.some((text) => typeof text === 'string' && test(text.trim(), value))
}

async function userWantsApproval() {
  const question = asQuestion(translateKey('public.whether_to_submit'))
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

/** Empty for what the dictionary lacks; undefined without the dictionary. */
async function captionOf(dictionaryName: string, key: string) {
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName)
  return dictionary && (dictionary.getDictionaryValueByKey(key) ?? '')
}
