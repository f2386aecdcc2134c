// What the head of a sample bill holds, as far as it follows from its fields.
import { currencyId } from '../currencies.ts'
import type { Row } from '../forms/form.ts'
import { names } from '../forms/vocabulary.ts'
import { worksIn } from '../rights.ts'
import { paymentTermOf } from '../terms.ts'
import { users } from '../users.ts'
import { formatDateTime } from '../../texts.ts'
import { dollar, round } from './goods.ts'
import { takeOver } from './same-fields.ts'
import { dateAfter, day, tellStory, today, type Draft } from './sample-bills.ts'

/** What modules call the sum of their goods. */
export const amountColumns = names('contractmoney fctotalmoney totalprice invoicemoney noticemoney')

/** When a bill was made, by the names that modules have for it. */
export const dateColumns = names(`
  signdate quoteddate orderdate producedate inspectdate carrydate invoicedate noticedate occurdate writetime senddate
  instoredate outstoredate examinedate jsdate
`)

/**
 * Layers the head from weak to strong: values of the source bill, then what is known of the
 * partner and date, then the state, then the worker. State, opcode and opname are written even if
 * columns doesn't name them.
 */
export function toHead(draft: Draft, moduleId: number, columns: string[]): Row {
  const { id, random, partner, createdAt, rate, source } = draft
  const contacts = partner?.contacts ?? []
  // Keeps the contact of the source bill if the partner has it; otherwise one is drawn, which also
  // moves the later draws of this bill.
  const contact =
    contacts.find((other) => other.id === source._linker) ??
    (contacts.length ? random.pick(contacts) : undefined)
  const currency = `${currencyId(partner?.currency ?? 'CNY')}`
  const date = dateAfter(createdAt, 0)
  const known: Row = {
    custid: partner?.id ?? 0,
    custname: partner?.name ?? '',
    _custname: partner?.id ?? 0,
    linker: contact?.name ?? '',
    _linker: contact?.id ?? 0,
    linkname: contact?.name ?? '',
    _linkname: contact?.id ?? 0,
    linkerid: contact?.id ?? 0,
    linkemail: contact?.email ?? '',
    linktel: contact?.phone ?? '',
    telno: contact?.phone ?? '',
    moneykindid: currency,
    moneykind: currency,
    exchangerate: rate,
    rmbrate: rate,
    usdrate: round(rate / dollar, 6),
    pricetermid: partner?.tradeTerm,
    paymode: paymentTermOf(partner),
    remark: '',
    createtime: formatDateTime(createdAt),
    id,
    recguid: `bill-${id}`,
    isautono: '1',
  }
  for (const column of dateColumns) known[column] = date
  const row = takeOver(source, columns)
  // Overrides the source: without a partner, a custid column becomes 0 even if the source had a
  // customer. stateOf draws before ownerOf, and swapping them would change the sample data.
  Object.assign(row, takeOver(known, columns), stateOf(draft))
  const owner = ownerOf(moduleId, partner?.owner, random)
  const worker = {
    inopcode: owner.opcode,
    outopcode: owner.opcode,
    inopname: owner.opname,
    outopname: owner.opname,
    opcodename: owner.opname,
  }
  // The story is remembered by object identity, so after recognises this very row but not a copy
  // of it.
  if (draft.isStory) tellStory(row)
  return Object.assign(row, takeOver(worker, columns), owner)
}

/**
 * The workers of each module, filtered once and then reused for all its bills.
 */
const workersOf = new Map<number, typeof users>()

/** Whoever looks after the customer, or somebody whose work it is. */
function ownerOf(moduleId: number, owner: string | undefined, random: Draft['random']) {
  const workers =
    workersOf.get(moduleId) ??
    users.filter((user) => user.role !== 'administrator' && worksIn(user, moduleId))
  workersOf.set(moduleId, workers)
  // The partner's owner is taken only if he works in this module. If nobody does, the draw is made
  // from all users, so there is always a list to pick from.
  const found =
    workers.find(({ code }) => code === owner) ?? random.pick(workers.length ? workers : users)
  return { opcode: found.code, opname: found.name }
}

/** New bills are drafts or wait for approval, older ones are at work or done; a few went wrong. */
function stateOf({ createdAt, random, isStory }: Draft) {
  // In days, with fractions; negative for a bill made after midnight today.
  const age = (today - createdAt) / day
  // A single draw serves all the checks below, so their order matters. A luck of 0.04 means a
  // draft at age 1 but a broken-off bill at age 10.
  const luck = random.next()
  const state = (approvestatus: string, execstatus: string, status = '0') => ({
    approvestatus,
    execstatus,
    status,
    approveflowid: approvestatus === '0' ? 0 : 1,
  })
  // Approved and at work whatever the draw, so that isApproved lets the next bill follow.
  if (isStory) return state('2', '1')
  if (luck < 0.02) return state('0', '0', '1')
  if (age < 3) return luck < 0.6 ? state('0', '0') : state('1', '0')
  if (luck < 0.05) return state('2', '3')
  // From 90 days on, about 3% are still at work; a luck of 0.4 gives approval '3' and execution
  // '2'.
  return age < 90 || luck > 0.97 ? state('2', '1') : state(luck < 0.5 ? '3' : '2', '2')
}
