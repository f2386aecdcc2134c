import { isTrue, textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import type { BillModule } from './module'
import { standingOf } from './standing'

/** In the order of the server's numbers. */
const boxTypes = [
  'bmMyTask',
  'bmDraft',
  'bmUnAudit',
  'bmAudit',
  'bmNoAudit',
  'bmExec',
  'bmFinish',
  'bmBreak',
  'bmGarbage',
  'bmCustom',
  'bmCustomer',
  'bmOperator',
  'bmQuery',
  'bmSystem',
  'bmChat',
  'bmBulletin',
  'bmUnKnow',
  'bmLinker',
  'bmInnerLinker',
  'bmAuditHis',
  'bmPriceReminder',
  'bmCommonRemind',
  'bmBulletinBill',
] as const
export type BoxType = (typeof boxTypes)[number]

/** They hold all records with their statuses; others have further conditions, such as whose turn it is. */
const statusBoxes: readonly BoxType[] = [
  'bmDraft',
  'bmUnAudit',
  'bmAudit',
  'bmNoAudit',
  'bmExec',
  'bmFinish',
  'bmBreak',
]

/** A folder of a module's list, which the server fills by a condition. */
export interface ListBox {
  box_type: BoxType
  box_id: number | undefined
  box_name: string
  /** The statuses of its records. */
  approveStatuses: readonly string[]
  execStatuses: readonly string[]
  parent_id: number | undefined
  has_child: boolean
  box_value: number
}

/** Whether a record as it is now lies in a box; undefined: only the server knows what the box holds. */
export function isInBox(
  box: ListBox | undefined,
  module: Pick<BillModule, 'fields'>,
  record: JsonMap,
) {
  if (box?.box_type === 'bmOperator') return true
  const isDeleted = standingOf(module, record) === 'trash'
  // Where there are no boxes, none shows the trash.
  if (!box) return !isDeleted
  const { box_type, approveStatuses, execStatuses } = box
  if (isDeleted || box_type === 'bmGarbage') return isDeleted === (box_type === 'bmGarbage')
  const { approve_status, exec_status } = module.fields
  const fits = (known: readonly string[], name: string) => {
    const status = textOf(record[name])
    return status && known.some(Boolean) ? known.includes(status) : undefined
  }
  const answers = [fits(approveStatuses, approve_status), fits(execStatuses, exec_status)]
  if (answers.includes(false)) return false
  return answers.includes(undefined) || !statusBoxes.includes(box_type) ? undefined : true
}

/**
 * The kind of box that a record lies in by its statuses; undefined where there is none for them. Rights go by it, so it
 * leaves nothing open: a box that names no statuses holds only records without any.
 */
export function findBoxTypeForStatus(
  { module: { fields }, boxes }: { module: Pick<BillModule, 'fields'>; boxes: readonly ListBox[] },
  record: JsonMap,
) {
  const approval = textOf(record[fields.approve_status])
  const progress = textOf(record[fields.exec_status])
  return boxes.find(
    ({ approveStatuses, execStatuses }) =>
      approveStatuses.includes(approval) && execStatuses.includes(progress),
  )?.box_type
}

/** All of a module that the server tells at once, or those below one of them. */
export async function loadListBoxes(session: UserSession, moduleId: number, parentId?: number) {
  const data = { module_id: moduleId, ...(parentId !== undefined && { parent_id: parentId }) }
  const rows = await session.loadDataList('box/get', { data })
  return rows.map(parseListBox)
}

export function parseListBox(map: JsonMap): ListBox {
  const number = (key: string) => (textOf(map[key]) ? Number(map[key]) : undefined)
  const statuses = (key: string) => textOf(map[key]).replace(/['\s]/g, '').split(',')
  return {
    box_type: boxTypes[number('box_type') ?? -1] ?? 'bmUnKnow',
    box_id: number('box_id'),
    box_name: textOf(map.box_name),
    approveStatuses: statuses('approve_status_value'),
    execStatuses: statuses('exec_status_value'),
    parent_id: number('parent_id'),
    has_child: isTrue(map.has_child),
    box_value: number('box_value') ?? 0,
  }
}
