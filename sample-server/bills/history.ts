// What had happened to the records before the server began to keep its logs.
import type { BillModule, Row } from '../data/modules/module.ts'
import { formatDateTime } from '../texts.ts'
import { findUser } from './rights.ts'

const hour = 3_600_000

const hoursAfter = (time: unknown, hours: number) =>
  formatDateTime(Date.parse(`${time}`.replace(' ', 'T')) + hours * hour)

/** The owner asked for the approval, and his manager gave it. */
export function approvalHistory({ approvalType, timeField }: BillModule, id: number, row: Row) {
  const manager = findUser('demo')
  const steps = [
    {
      operation_type: 1,
      operation_name: '提交审批',
      op_code: row.opcode,
      op_name: row.opname,
      note: '',
    },
    {
      operation_type: 4,
      operation_name: '批准',
      op_code: manager.code,
      op_name: manager.name,
      note: '价格和交期已与客户确认，同意。',
    },
  ]
  return steps.slice(0, Math.min(Number(row.approvestatus), 2)).map((step, index) => ({
    ...step,
    id: index - steps.length,
    approval_type: approvalType,
    bill_id: id,
    operation_time: hoursAfter(row[timeField], 1 + index * 3),
  }))
}

export function firstChange({ main, numberField, timeField }: BillModule, id: number, row: Row) {
  return {
    id: 0,
    kind: main.structure.log_kind,
    bill_id: id,
    type: 2,
    log: `新增${main.caption.zh}: (${row[numberField]})`,
    op_name: row.opname ?? row.opcode,
    update_time: row[timeField],
  }
}
