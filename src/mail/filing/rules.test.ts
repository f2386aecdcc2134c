/*
 * Checks rule matching, the lookup of colleagues, the names in mail rows and the head of a quoted
 * mail. The sample server has to be connected before the login, and the session set before the
 * first test, because captions and users come from dictionaries that are loaded. The tests share
 * one incoming mail and override single fields in copies of it, so none of them depends on
 * another.
 */
import { expect, it } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { parseMailControlSet } from '../accounts/control-set'
import { buildQuotedMailHtml } from '../compose/quoted-mail'
import { mailCustomerText, mailSenderText } from '../list/row-texts'
import { newMailRecord } from '../record/mail-record'
import {
  fitsDistributeRule,
  fitsMergeRule,
  loadDistributeTargets,
  parseMailDistributeRule,
  parseMailMergeRule,
} from './rules'

await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))

const mail = {
  ...newMailRecord(),
  in_out: '0',
  subject: 'Complaint: mugs',
  from_addr: '"Li, Anna" <anna@shop.example>',
  to_addr: 'demo@example.com',
  country: 'NO',
  cust_id: 5,
  customer_name: 'Shop Ltd',
  customer_short_name: 'Shop',
  customer_code: 'C5',
}

// Condition 0 looks at the subject, "Complaint: mugs": operator 0 finds "complaint" in it whatever
// the case, operator 1 wants the whole text and fails, and operator 2 fits nothing. The country
// "NO" has to be turned into its caption before it can match. Condition 99 has no text among merge
// rules, so even an empty value, which every text contains, does not fit.
it.each([
  [{ condition: 0, operator: 0, value: 'COMPLAINT' }, true],
  [{ condition: 0, operator: 1, value: 'complaint' }, false],
  [{ condition: 0, operator: 2, value: 'complaint' }, false],
  [{ condition: 4, operator: 0, value: '挪威' }, true],
  [{ condition: 10, operator: 1, value: 'c5' }, true],
  [{ condition: 99, operator: 0, value: '' }, false],
])('a mail belongs under a customer by the rule %j: %s', async (rule, fits) => {
  expect(await fitsMergeRule(parseMailMergeRule(rule), mail)).toBe(fits)
})

// Conditions 10, 11 and 99 are answered without operator or value. A missing rule_value becomes an
// empty text here, which any sender contains, so that rule fits; 55 is in neither table and fits
// nothing.
it.each([
  [{ condition: 10 }, false],
  [{ condition: 11 }, true],
  [{ condition: 99 }, true],
  [{ condition: 1, operator: 0, rule_value: 'shop.example' }, true],
  [{ condition: 1, operator: 0 }, true],
  [{ condition: 55, operator: 0 }, false],
])('a mail goes to colleagues by the rule %j: %s', async (rule, fits) => {
  expect(await fitsDistributeRule(parseMailDistributeRule(rule), mail)).toBe(fits)
})

it('names the colleagues who are still there', async () => {
  await dictionaryCache().loadDictionary('DictUser')
  const rule = parseMailDistributeRule({ dest_type: '1', op_codes: ['XUHAN', 'gone', 'linyue'] })
  const targets = await loadDistributeTargets(rule)
  // "XUHAN" finds "xuhan" whatever the case, "gone" has no user and drops out, and the order is
  // that of the dictionary, not that of the rule.
  expect(targets.map(({ key }) => key)).toEqual(['linyue', 'xuhan'])
  // With dest_type "0" only op_code counts: the op_codes that the spread still carries must not
  // bring anyone in.
  expect(await loadDistributeTargets({ ...rule, dest_type: '0', op_code: 'gone' })).toEqual([])
})

it('a name never stands in for another address, and hidden addresses stay hidden', () => {
  const rules = parseMailControlSet({ email_hide_type: '0', cust_info_type: 3 })
  // The name looks like an address other than the real one: the real one is shown, or asterisks
  // where addresses are hidden.
  const trap = { ...mail, from_addr: '"boss@example.com" <trap@evil.example>' }
  expect(mailSenderText(mail, rules)).toBe('Li, Anna')
  expect(mailSenderText(trap, undefined)).toBe('trap@evil.example')
  expect(mailSenderText(trap, rules)).toBe('******')
  const waiting = { approve_status: '1', approve_op_code: 'demo' }
  const written = { ...mail, in_out: '1', from_addr: 'Joy Lin <joy@example.com>' }
  expect(mailSenderText({ ...written, ...waiting }, rules)).toBe('Joy Lin')
  expect(mailSenderText(written, rules)).toContain('mail.send_to')
  expect(mailCustomerText(mail, rules)).toMatch(/Shop\[C5\]$/)
  expect(mailCustomerText(mail, undefined)).toMatch(/Shop Ltd$/)
})

it('quotes a mail with its head, whatever that holds', () => {
  const subject = '<img src=x onerror=alert(1)> & co'
  const quote = buildQuotedMailHtml({ ...mail, subject }, '<p>Hello</p>', undefined)
  expect(quote).toContain('>Li, Anna &lt;anna@shop.example&gt;</A>')
  // A ">" may stay as it is, since without "<" it begins no tag.
  expect(quote).toContain('&lt;img src=x onerror=alert(1)> &amp; co')
  expect(quote).toMatch(/<p>Hello<\/p><\/BLOCKQUOTE>$/)
  const rules = parseMailControlSet({ email_hide_type: '0' })
  const hidden = buildQuotedMailHtml({ ...mail, in_out: '0' }, '', rules)
  expect(hidden).toContain('Li, Anna; ')
  expect(hidden).not.toContain('anna@shop.example')
  // Here the name itself is the address, so showing the name would give away what the rules hide.
  const from_addr = '"anna@shop.example" <anna@shop.example>'
  const nameless = buildQuotedMailHtml({ ...mail, from_addr, in_out: '0' }, '', rules)
  expect(nameless).not.toContain('anna@shop.example')
})
