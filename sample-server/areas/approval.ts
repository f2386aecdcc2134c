// The approval centre: what waits for a user in each module, and what he has decided.
import { mayApprove } from '../bills/approval.ts'
import { approvalHistory } from '../bills/history.ts'
import { mayOpen } from '../bills/rights.ts'
import { call, Page, type Area, type Body } from '../calls.ts'
import { approvalOperations } from '../data/modules/catalogue.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import { pageFields } from '../lists.ts'
import type { Store } from '../store.ts'
import { findModule, showRecord, visibleRows } from './bills.ts'

/**
 * `approved` picks the list: set, it asks for the bills the user has decided, otherwise for those
 * that wait for him.
 */
const kindFields = { module_id: 'integer', approval_type: 'integer', approved: 'flag' } as const

export default (store: Store): Area => {
  /** The newest first. */
  const billsOf = (user: User, { module_id, approved }: Body<typeof kindFields>) => {
    const module = findModule(module_id)
    const rows = approved ? decidedBy(store, user, module) : waitingFor(store, user, module)
    // A higher id counts as newer. 'approval/get-data' relies on this order, since it takes the
    // first rows below the last id.
    return rows.toSorted((a, b) => idOf(module, b) - idOf(module, a))
  }

  // A module needs a type and rights for approval. If it names an option as well, that option must
  // be switched on; without one nothing more is asked.
  const isApproved = ({ approvalType, approvalRights, approvalOption }: BillModule) => {
    // If the dictionary is missing there are no rows, so a module that depends on an option counts
    // as not approved.
    const options = store.dictionaries.find(({ name }) => name === 'DictSysOption')?.rows() ?? []
    // For the option 15, a row with the code "15" and the name "2" switches it on, while any other
    // name leaves it off. The code is turned into a number because the option is one.
    const isOn = ({ code, name }: Row) => Number(code) === approvalOption && name === '2'
    return approvalType && approvalRights && (!approvalOption || options.some(isOn))
  }

  return {
    'approval/get-modules': call({ approved: 'flag' }, ({ account: { user } }) =>
      billModules
        .filter((module) => isApproved(module) && mayOpen(user, module))
        .map(({ moduleId, approvalType, main }) => ({
          module_id: moduleId,
          module_name: main.caption.zh,
          approval_type: approvalType,
          approval_name: `${main.caption.zh}审批`,
          form_id: moduleId * 100 + 1,
        })),
    ),

    'approval/get-count': call(
      kindFields,
      ({ body, account: { user } }) => billsOf(user, body).length,
    ),

    // Whoever names the last bill that he has gets what follows it, whatever has left the list meanwhile.
    'approval/get-data': call(
      { ...kindFields, ...pageFields, last_id: 'integer' },
      ({ body, account: { user } }) => {
        const module = findModule(body.module_id)
        const { last_id, page_size } = body
        const bills = billsOf(user, body)
        // With the ids 9, 7, 4, 2 and a page size of 2, a `last_id` of 0 gives 9 and 7, and a
        // `last_id` of 7 gives 4 and 2.
        const rows = bills.filter((row) => !last_id || idOf(module, row) < last_id)
        // The total and the number of pages are counted from all bills and not from the rest after
        // `last_id`, so they don't shrink from page to page: four bills at two a page stay 4 and
        // 2.
        return new Page(
          rows.slice(0, page_size).map((row) => toEntry(row, module, user)),
          bills.length,
          Math.ceil(bills.length / page_size),
        )
      },
    ),
  }
}

/**
 * Always a number, because ids are subtracted for sorting and compared by `===` with those in the
 * log.
 */
const idOf = ({ idField }: BillModule, row: Row) => Number(row[idField])

/**
 * These columns hold text, so they are compared with '1' and '0'; a numeric 1 would not match.
 */
const isWaiting = ({ status, approvestatus, execstatus }: Row) =>
  status !== '1' && approvestatus === '1' && execstatus === '0'

/** The bills that a user is asked about. */
export const waitingFor = (store: Store, user: User, module: BillModule) =>
  visibleRows(store.recordsOf(module), user).filter(
    (row) => isWaiting(row) && mayApprove(user, row),
  )

/**
 * Typed as plain numbers so that `includes` accepts any operation from the log, also one that is
 * no decision.
 */
const decisions: readonly number[] = [
  approvalOperations.approve,
  approvalOperations.returnToDraft,
  approvalOperations.revoke,
]

/**
 * Goes by the log and not by the state of the bill, so a bill that a user has returned and that
 * waits for him again can stand in both lists.
 */
const decidedBy = (store: Store, user: User, module: BillModule) =>
  visibleRows(store.recordsOf(module), user).filter((row) =>
    approvalLogOf(store, module, row).some(
      ({ op_code, operation_type }) => op_code === user.code && decisions.includes(operation_type),
    ),
  )

/** All that has happened in the approval of a bill. */
export function approvalLogOf(store: Store, module: BillModule, row: Row) {
  const id = idOf(module, row)
  // One log holds the entries of different modules, so the id alone would not be enough to find
  // those of a bill.
  const kept = store.approvalLog.filter(
    ({ approval_type, bill_id }) => approval_type === module.approvalType && bill_id === id,
  )
  // A history worked out from the row is not stored here. As soon as one entry of the bill is
  // kept, only kept ones are returned, so `beginApprovalLog` has to run before the first new entry
  // is added, or the earlier history would vanish.
  return kept.length ? kept : approvalHistory(module, id, row)
}

/** Has the log of a bill go on from what had happened before the server kept one. */
export function beginApprovalLog(store: Store, module: BillModule, row: Row) {
  const log = approvalLogOf(store, module, row)
  const [first] = log
  // `includes` compares the objects themselves. Entries that came from the store are found there,
  // so a second call adds nothing, while a history just worked out is copied in whole. An empty
  // log has no first entry and is left alone.
  if (first && !store.approvalLog.includes(first)) store.approvalLog.push(...log)
}

/**
 * The number and the time stand in columns that differ by module, so their names come from the
 * module.
 */
function toEntry(row: Row, module: BillModule, user: User) {
  const { opcode, opname } = row
  return {
    id: idOf(module, row),
    title: row[module.numberField],
    note: '',
    created_at: row[module.timeField],
    op_code: opcode,
    op_name: opname,
    cust_op_code: opcode,
    cust_op_name: opname,
    data: showRecord(row, module, user),
  }
}
