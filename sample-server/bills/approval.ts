import { Refusal } from '../calls.ts'
import {
  approvalOperations,
  type ApprovalOperation,
  type BillModule,
  type Row,
} from '../data/modules/module.ts'
import { manages, users, type User } from '../data/users.ts'
import { hasRight } from './rights.ts'

interface Step {
  caption: string
  /** The statuses in which it is offered. */
  approval: string[]
  execution: string
  /** The statuses that it leads to; none: it only leaves a comment. */
  result?: { approvestatus?: string; execstatus: string }
}

const steps: Record<ApprovalOperation, Step> = {
  submit: {
    caption: '提交审批',
    approval: ['0'],
    execution: '0',
    result: { approvestatus: '1', execstatus: '0' },
  },
  comment: { caption: '签署意见', approval: ['1'], execution: '' },
  approve: {
    caption: '审批通过',
    approval: ['1'],
    execution: '0',
    result: { approvestatus: '2', execstatus: '1' },
  },
  returnToDraft: {
    caption: '退回草稿',
    approval: ['1'],
    execution: '0',
    result: { approvestatus: '0', execstatus: '0' },
  },
  revoke: {
    caption: '已批退回',
    approval: ['2', '3'],
    execution: '1',
    result: { approvestatus: '0', execstatus: '0' },
  },
  finish: {
    caption: '完成',
    approval: ['2', '3'],
    execution: '1',
    result: { execstatus: '2' },
  },
  resume: {
    caption: '完成退回',
    approval: ['2', '3'],
    execution: '2',
    result: { execstatus: '1' },
  },
  abort: { caption: '中止', approval: ['2', '3'], execution: '1', result: { execstatus: '3' } },
  resumeAborted: {
    caption: '中止退回',
    approval: ['2', '3'],
    execution: '3',
    result: { execstatus: '1' },
  },
}

const operationsOf = ({ approvalRights = {} }: BillModule) =>
  Object.entries(approvalRights) as [ApprovalOperation, number][]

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
  const [name, right] = found
  const { caption, approval, execution, result } = steps[name]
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
  if ((right && !hasRight(user, right)) || (name === 'approve' && !mayApprove(user, row))) {
    throw new Refusal(403, { zh: `没有${caption}的权限`, en: 'You have no right to do this' })
  }
  return { caption, row: Object.assign({}, row, result) }
}

/** Whoever looks after the work of the bill's owner. */
export function mayApprove(user: User, { opcode }: Row) {
  const owner = users.find(({ code }) => code === opcode)
  return !!owner && manages(user, owner)
}
