import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { Bill } from '../../model/bill'
import { buildStatusTags, hasMoved } from '../../model/standing'
import type { CarriedChange } from './carried-change'

/** Whether the user still wants to change a record that has gone on meanwhile, such as one that is approved now. */
export async function confirmMove({ id, head, model }: Bill, newer: Bill) {
  const { module } = model
  const record = newer.head?.data ?? {}
  const isMoved = hasMoved(module, head?.data ?? {}, record, { isWhole: true })
  if (!isMoved || id !== newer.id) return true
  const tags = buildStatusTags(module, record)
  const captions = tags.map(({ caption }) => translateKey(caption)).join(', ')
  const question = translateKey('common.others_moved', captions)
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

/**
 * Where somebody else has changed the same as the user, he decides whose stays. Answers the changes to make; undefined:
 * he'd rather look at it first.
 */
export async function settleRivals(changes: readonly CarriedChange[]) {
  const rivals = changes.flatMap(({ rival }) => rival || [])
  if (!rivals.length) return changes
  // Rows that have followed the record say the same again.
  const details = rivals.filter(
    (line, index) => !rivals.slice(0, index).some((one) => line.endsWith(one)),
  )
  const answer = await askMeanwhile(() =>
    showConfirmDialog(translateKey('common.others_too'), {
      details,
      yesText: translateKey('common.keep_mine'),
      noText: translateKey('common.keep_theirs'),
      showCancel: true,
    }),
  )
  if (answer === 'no') return changes.filter(({ rival }) => rival === undefined)
  return answer === 'yes' ? changes : undefined
}
