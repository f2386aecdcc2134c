import { textOf, type JsonMap } from '@/core/json'
import type { BillModule } from '../model/module'

/** A word about where a record stands. */
export interface BillTag {
  /** Translation key. */
  caption: string
  /** Names a pair of colours in the palette. */
  colour: 'grey' | 'orange' | 'blue' | 'green' | 'red' | 'vermilion' | 'purple'
}

const billTags = {
  changed: { caption: 'sale.change', colour: 'vermilion' },
  cancelled: { caption: 'common.bill_tag_cancel', colour: 'purple' },
  pending: { caption: 'common.bill_tag_pending', colour: 'orange' },
  approved: { caption: 'common.bill_tag_approved', colour: 'blue' },
  finished: { caption: 'common.bill_tag_finish', colour: 'green' },
  aborted: { caption: 'common.bill_tag_abort', colour: 'red' },
  draft: { caption: 'common.bill_tag_draft', colour: 'grey' },
} satisfies Record<string, BillTag>

/** How far an approved record is, by its execution status. */
const progressTags: Record<string, BillTag> = {
  '': billTags.approved,
  1: billTags.approved,
  2: billTags.finished,
  3: billTags.aborted,
}

/** Whether a record was changed after its approval. */
export const wasChanged = ({ fields }: BillModule, row: JsonMap) =>
  !!fields.change_count && Number(row[fields.change_count]) > 0

/** That a record was changed after its approval, and where it stands. */
export function buildStatusTags(module: BillModule, row: JsonMap): BillTag[] {
  const { fields } = module
  const standing = findStandingTag({
    status: textOf(row.status) || '0',
    approval: textOf(row[fields.approve_status]),
    progress: textOf(row[fields.exec_status]),
  })
  return [...(wasChanged(module, row) ? [billTags.changed] : []), ...(standing ? [standing] : [])]
}

interface Standing {
  status: string
  approval: string
  progress: string
}

function findStandingTag({ status, approval, progress }: Standing): BillTag | undefined {
  if (status === '1') return billTags.cancelled
  if (approval === '1') return billTags.pending
  if (approval === '2' || approval === '3') return progressTags[progress]
  return status === '0' && approval === '0' ? billTags.draft : undefined
}

/** How many rows of a record were chosen. */
export const countTags = (count: number): BillTag[] =>
  count ? [{ caption: `x${count}`, colour: 'blue' }] : []
