import { isTrue } from '@/core/json'
import { BillBlock } from '../model/bill-block'
import type { ImportNode } from './source-rows'

/**
 * The switch of totals that somebody has written for all goods of a record, in place of adding them up; undefined: the part
 * brings none.
 */
function findSwitch({ table, mappings, rows: [totals] }: ImportNode) {
  const name = table instanceof BillBlock ? table.kind.addsUpBy : undefined
  const mapping = mappings.find(({ target }) => target === name)
  const isTyped = mapping && totals && !isTrue(mapping.fixed ?? totals[mapping.source])
  return isTyped ? mapping : undefined
}

export const bringsTypedTotals = ({ below }: ImportNode) => below.some(findSwitch)

/** Such totals are wrong for some of these goods, and with others: then they follow the goods again. */
export function addUpTotals(part: ImportNode): ImportNode {
  const mapping = findSwitch(part)
  return mapping ? { ...part, mappings: [{ ...mapping, fixed: '1' }] } : part
}
