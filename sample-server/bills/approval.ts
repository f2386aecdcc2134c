import { Refusal } from '../calls.ts'
import { approvalOperations, type ApprovalOperation } from '../data/modules/catalogue.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { employees, manages, users, type User } from '../data/users.ts'
import type { ModuleRecords } from './records.ts'
import { findUser, hasRight, mayEdit } from './rights.ts'

const draft = { approvestatus: '0', execstatus: '0' }

/**
 * What an operation is called, the statuses of the approval and of the work in which it is offered, and those that it
 * leads to; without them it only leaves a comment.
 */
const steps: Record<ApprovalOperation, [string, approval: string, execution: string, Row?]> = {
  submit: ['提交审批', '0', '0', { approvestatus: '1', execstatus: '0' }],
  comment: ['签署意见', '1', ''],
  approve: ['审批通过', '1', '0', { approvestatus: '2', execstatus: '1' }],
  returnToDraft: ['退回草稿', '1', '0', draft],
  revoke: ['已批退回', '2,3', '1', draft],
  toDraft: ['执行退回', '2,3', '1', draft],
  execute: ['执行', '2,3', '0', { execstatus: '1' }],
  finish: ['完成', '2,3', '1', { execstatus: '2' }],
  resume: ['完成退回', '2,3', '2', { execstatus: '1' }],
  abort: ['中止', '2,3', '1', { execstatus: '3' }],
  resumeAborted: ['中止退回', '2,3', '3', { execstatus: '1' }],
}

const operationsOf = ({ approvalRights = {} }: BillModule) =>
  (Object.entries(approvalRights) as [ApprovalOperation, number | undefined][]).flatMap(
    ([name, right]) => (right === undefined ? [] : [[name, right] as const]),
  )

export interface Review {
  caption: string
  /** The bill as it is from now on. */
  row: Row
}

/** Refuses what the user may not do, and what no longer fits because somebody else was faster. */
export function review(module: BillModule, row: Row, operation: number, user: User): Review {
  const found = operationsOf(module).find(([name]) => approvalOperations[name] === operation)
  if (!found) {
    throw new Refusal(400, { zh: '没有这个审批操作', en: 'There is no such approval operation' })
  }
  const [name] = found
  const [caption, approval, execution, result] = steps[name]
  const number = row[module.numberField]
  if (
    !approval.includes(`${row.approvestatus}`) ||
    (execution && execution !== row.execstatus) ||
    row.status === '1'
  ) {
    throw new Refusal(
      409,
      {
        zh: `单据 ${number} 的状态已改变，不能${caption}`,
        en: `The status of ${number} has changed in the meantime`,
      },
      {},
    )
  }
  if (!mayReview(user, found, module, row)) {
    throw new Refusal(403, { zh: `没有${caption}的权限`, en: 'You have no right to do this' })
  }
  // Some bills wait after their approval until somebody begins the work.
  const waits = name === 'approve' && module.approvalRights?.execute !== undefined
  return { caption, row: Object.assign({}, row, result, waits && { execstatus: '0' }) }
}

function mayReview(
  user: User,
  [name, right]: readonly [ApprovalOperation, number],
  module: BillModule,
  row: Row,
) {
  if (name === 'comment') return true
  if (name === 'approve') return mayApprove(user, row)
  if (name === 'returnToDraft') return row.opcode === user.code || mayApprove(user, row)
  return right && name !== 'submit' ? hasRight(user, right) : mayEdit(user, module, row)
}

/** Nobody takes back or deletes a request as long as money that was paid for it stands below it. */
export function requireUnpaid(records: ModuleRecords, row: Row) {
  const { paidTable, numberField } = records.module
  if (!paidTable || !records.rowsOf(paidTable, row).length) return
  const number = row[numberField]
  throw new Refusal(
    409,
    {
      zh: `${number} 已有实付金额，请先删除付款明细`,
      en: `${number} has been paid, at least in part`,
    },
    {},
  )
}

/** Whoever looks after the work of the bill's owner. Only who has nobody above him decides on his own. */
export function mayApprove(user: User, { opcode }: Row) {
  const owner = users.find(({ code }) => code === opcode)
  if (!owner) return false
  if (owner !== user) return manages(user, owner)
  return !employees.some((other) => other !== user && manages(other, user))
}

/** Who is asked first: nobody bothers the general manager with what a department can decide. */
export function approverOf(row: Row): User {
  const found = employees.filter((user) => mayApprove(user, row))
  return found.find(({ scope }) => scope !== 'all') ?? found[0] ?? findUser('boss')
}
