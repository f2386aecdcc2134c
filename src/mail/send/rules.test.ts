/*
 * Checks which mails need approval under the company's rules, and whether recipients who are on
 * nobody's file hold a mail back. The approval tests pass raw rules through `parseMailControlSet`
 * to `findMatchingApprovalRule`, together with one shared mail and message. The recipient tests
 * have the sample server answer with other rules and log in again before they ask
 * `checkRecipientsFiled`. No panel is drawn: a spy on `panels.show` gives the user's answer and
 * counts the questions.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { mailRules } from '../../../sample-server/data/mail-rules.ts'
import { parseMailControlSet } from '../accounts/control-set'
import { openCustomerEditPage } from '../filing/customer-filing'
import type { OutgoingMailMessage } from '../mime/write-mail'
import { newMailRecord } from '../record/mail-record'
import { findMatchingApprovalRule } from './approval-rules'
import { checkRecipientsFiled, recipientsOf } from './filing-check'

// Vitest lifts this above the imports, so `openCustomerEditPage` is a mock by the time it is
// imported, and the last test can read its calls.
vi.mock('../filing/customer-filing')
const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))

const answer = (result?: string) => vi.spyOn(panels, 'show').mockResolvedValue(result)
// `disturb` with a path alone ends the disturbance. Restoring the mocks doesn't, as the sample
// server is no mock.
afterEach(() => {
  vi.restoreAllMocks()
  server.disturb('mail/get-control-set')
})

const mail = {
  ...newMailRecord(),
  in_out: '1',
  account: 'demo@example.com',
  to_addr: '"A" <a@x.example>; b@y.example',
  subject: 'Offer for mugs',
  group_type: 1,
}
const message: OutgoingMailMessage = {
  from: { name: '', address: '' },
  to: [],
  cc: [],
  bcc: [],
  subject: '',
  attachments: [{ name: 'Price list.pdf', content: new Blob() }],
}

it.each([
  [{ condition: 0 }, true],
  [{ condition: 0, send_type: '1' }, false],
  [{ condition: 2, operator: 1, condition_value: 'DEMO@example.com' }, true],
  [{ condition: 3, operator: 0, condition_value: 'y.example' }, true],
  [{ condition: 3, condition_value: 'y.example' }, true],
  [{ condition: 3, operator: 0 }, false],
  [{ condition: 3, operator: 1, condition_value: 'B@y.example' }, true],
  [{ condition: 3, operator: 1, condition_value: 'y.example' }, false],
  [{ condition: 10, operator: 0, condition_value: 'offer' }, false],
  [{ condition: 11, operator: 0, condition_value: '' }, false],
  [{ condition: 20, operator: 0, condition_value: 'nobody' }, false],
  [{ condition: 30, operator: 0, condition_value: 'Price' }, true],
  [{ condition: 40, operator: 0, condition_value: '' }, false],
  [{ condition: 99 }, false],
])('the rule %j asks for approval: %s', async (rule, applies) => {
  // The row is spread last, so its own `send_type` wins over '0': the second row gets '1' that way
  // and doesn't apply.
  const { approval_rules } = parseMailControlSet({ approval_rules: [{ send_type: '0', ...rule }] })
  expect(Boolean(await findMatchingApprovalRule(approval_rules, mail, message))).toBe(applies)
})

it.each([
  [0, true],
  [1, false],
])(
  'a rule for customers without a type asks for approval for type %d: %s',
  async (type, applies) => {
    const rule = { send_type: '0', condition: 20, operator: 1, condition_value: '' }
    const { approval_rules } = parseMailControlSet({ approval_rules: [rule] })
    const found = await findMatchingApprovalRule(
      approval_rules,
      { ...mail, group_type: type },
      message,
    )
    expect(Boolean(found)).toBe(applies)
  },
)

// Condition 0 would apply to this mail by itself, as the first table shows. So 'no' must end the
// search, or the second rule would ask for approval after all.
it('where the user decides about approval, no later rule does', async () => {
  const rules = [1, 0].map((condition) => ({ send_type: '0', condition }))
  const { approval_rules } = parseMailControlSet({ approval_rules: rules })
  answer('no')
  expect(await findMatchingApprovalRule(approval_rules, mail, message)).toBeUndefined()
  answer('yes')
  expect(await findMatchingApprovalRule(approval_rules, mail, message)).toBe(approval_rules[0])
})

const strict = { ...mailRules, send_exists_cust: '1', force_cc_addr: 'boss@new.example,,' }

// `chosen` is undefined where no question may come up. 'other' lets a stranger through under the
// usual rules, but not where `send_exists_cust` is '1'; the forced copy address passes even there,
// in capitals too.
it.each([
  [mailRules, 'buyer@example.com', undefined, true],
  [mailRules, 'new@new.example', 'other', true],
  [mailRules, 'new@new.example', 'cancel', false],
  [strict, 'new@new.example', 'other', false],
  [strict, 'Boss <boss@new.example>;BOSS@new.example', undefined, true],
  [{ ...mailRules, send_exists_cust: '0' }, 'new@new.example', undefined, true],
  [{ ...mailRules, send_need_sub_note: true }, 'buyer@example.com', undefined, false],
])('recipients on file or not: %#', async (rules, recipients, chosen, mayGo) => {
  server.disturb('mail/get-control-set', { body: JSON.stringify({ err_code: 0, result: rules }) })
  setCurrentSession(await login('demo123', 'demo'))
  const question = answer(chosen)
  const asked = await checkRecipientsFiled(recipientsOf({ ...mail, to_addr: recipients }), '')
  expect(asked).toBe(mayGo)
  expect(question).toHaveBeenCalledTimes(chosen ? 1 : 0)
  // The overlay is shared by the rows and isn't reset by restoring mocks.
  overlay.hide()
})

// The comma stands inside quotes, so it parts no addresses. The name comes out without the quotes,
// and the address keeps its capital.
it('whoever is put on file before he gets a mail has the name by which it calls him', async () => {
  setCurrentSession(await login('demo123', 'demo'))
  answer('yes')
  await checkRecipientsFiled(recipientsOf({ ...mail, to_addr: '"Li, Wei" <Li@new.example>' }), '')
  const contact = { linkname: 'Li, Wei', linkemail: 'Li@new.example' }
  expect(openCustomerEditPage).toHaveBeenCalledWith({ customerName: 'Li, Wei' }, [contact])
})
