import { textOf, type JsonMap } from '@/core/json'
import type { ModuleFieldNames } from './module'

/**
 * Where a record stands on its way: `trash`, `draft`, `waiting` for its approval, `running` once it is approved, then
 * `finished` or `aborted`. Missing where its statuses say nothing, as in modules without an approval.
 */
export type Standing = 'trash' | 'draft' | 'waiting' | 'running' | 'finished' | 'aborted'

/** How far an approved record is, by its execution status. */
const progress: Readonly<Record<string, Standing>> = {
  '': 'running',
  1: 'running',
  2: 'finished',
  3: 'aborted',
}

/** Where its statuses are kept. */
interface Standable {
  fields: Pick<ModuleFieldNames, 'approve_status' | 'exec_status' | 'change_count'>
}

export function standingOf({ fields }: Standable, record: JsonMap): Standing | undefined {
  const approval = textOf(record[fields.approve_status])
  if (isInTrash(record)) return 'trash'
  if (approval === '1') return 'waiting'
  if (approval === '2' || approval === '3') return progress[textOf(record[fields.exec_status])]
  return isLive(record) && approval === '0' ? 'draft' : undefined
}

export const IN_TRASH = '1'

export const isInTrash = ({ status }: JsonMap) => textOf(status) === IN_TRASH

/** Whether a record lies where one works with it, and not in the trash. */
export const isLive = ({ status }: JsonMap) => ['', '0'].includes(textOf(status))

/** Whether one of its statuses is the same in two versions of a record. None is 0. */
export const hasSameStatus = (name: string, one: JsonMap, other: JsonMap) =>
  (textOf(one[name]) || '0') === (textOf(other[name]) || '0')

/** Whether a record has gone on since it was shown. Lists don't tell all of it: `isWhole` says that both versions do. */
export function hasMoved(
  { fields: { approve_status, exec_status } }: Standable,
  shown: JsonMap,
  record: JsonMap,
  { isWhole = false } = {},
) {
  const isTold = (name: string) => isWhole || (!!textOf(shown[name]) && !!textOf(record[name]))
  const names = ['status', ...[approve_status, exec_status].filter(isTold)]
  return !names.every((name) => hasSameStatus(name, shown, record))
}

/** Only what is approved and under way is carried on. */
export const isUnderWay = ({ fields }: Standable, record: JsonMap) =>
  ['2', '3'].includes(textOf(record[fields.approve_status])) &&
  textOf(record[fields.exec_status]) === '1'

/** Whether a record was changed after its approval. */
export const wasChanged = ({ fields }: Standable, record: JsonMap) =>
  !!fields.change_count && Number(record[fields.change_count]) > 0

/** A word about where a record stands. */
export interface BillTag {
  /** Translation key. */
  caption: string
  /** Names a pair of colours in the palette. */
  colour: 'grey' | 'orange' | 'blue' | 'green' | 'red' | 'vermilion' | 'purple'
}

const tags: Readonly<Record<Standing, BillTag>> = {
  trash: { caption: 'common.bill_tag_cancel', colour: 'purple' },
  waiting: { caption: 'common.bill_tag_pending', colour: 'orange' },
  running: { caption: 'common.bill_tag_approved', colour: 'blue' },
  finished: { caption: 'common.bill_tag_finish', colour: 'green' },
  aborted: { caption: 'common.bill_tag_abort', colour: 'red' },
  draft: { caption: 'common.bill_tag_draft', colour: 'grey' },
}
const changedTag: BillTag = { caption: 'sale.change', colour: 'vermilion' }

/** That a record was changed after its approval, and where it stands. */
export function buildStatusTags(module: Standable, record: JsonMap): BillTag[] {
  const standing = standingOf(module, record)
  return [
    ...(wasChanged(module, record) ? [changedTag] : []),
    ...(standing ? [tags[standing]] : []),
  ]
}

const usualFields = { approve_status: 'approvestatus', exec_status: 'execstatus' }

/** Where a bill stands that others are made from: whether it was changed doesn't matter there. */
export const standingTags = (record: JsonMap) => buildStatusTags({ fields: usualFields }, record)

/** How many rows of a record were chosen. */
export const countTags = (count: number): BillTag[] =>
  count ? [{ caption: `x${count}`, colour: 'blue' }] : []
