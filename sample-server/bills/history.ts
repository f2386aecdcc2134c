// What had happened to the records before the server began to keep its logs.
import type { BillModule, Row } from '../data/modules/module.ts'
import { formatDateTime } from '../texts.ts'
import { approverOf } from './approval.ts'

const hour = 3_600_000

const hoursAfter = (time: unknown, hours: number) =>
  formatDateTime(Math.min(Date.parse(`${time}`.replace(' ', 'T')) + hours * hour, Date.now()))

/** The time of some is the day that they are for. */
const madeAt = ({ timeField }: BillModule, row: Row) => row.createtime ?? row[timeField]

/** The owner asked for the approval, and his manager gave it. */
export function approvalHistory(module: BillModule, id: number, row: Row) {
  const manager = approverOf(row)
  const steps = [
    {
      operation_type: 1,
      operation_name: '提交审批',
      op_code: `${row.opcode}`,
      op_name: `${row.opname ?? row.opcode}`,
      note: '',
    },
    {
      operation_type: 4,
      operation_name: '批准',
      op_code: manager.code,
      op_name: manager.name,
      note: '内容已核对，同意。',
    },
  ]
  return steps.slice(0, Math.min(Number(row.approvestatus), 2)).map((step, index) => ({
    ...step,
    id: index - steps.length,
    approval_type: module.approvalType,
    bill_id: id,
    operation_time: hoursAfter(madeAt(module, row), 1 + index * 3),
  }))
}

export function firstChange(module: BillModule, id: number, row: Row) {
  const { main, numberField } = module
  return {
    id: 0,
    kind: main.structure.log_kind,
    bill_id: id,
    type: 2,
    log: `新增${main.caption.zh}: (${row[numberField]})`,
    op_name: row.opname ?? row.opcode,
    update_time: madeAt(module, row),
  }
}
