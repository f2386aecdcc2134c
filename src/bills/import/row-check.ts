import { textOf, type JsonMap } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { findShownField } from '@/forms/display/shown-field'
import { readFieldValue } from '@/forms/fields/convert'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { BillBlock } from '../model/bill-block'
import type { ImportFieldMapping } from './definitions'
import type { ImportDetail } from '../model/import-scheme'
import { isFormer } from './source-rows'

/** Why a row may not come in: another one has the same in some fields, or something else where all must agree. */
interface Clash {
  message: 'common.import_check_duplicate' | 'common.import_check_equal'
  /** Counted from 1. */
  otherNumber: number
  fields: readonly ImportFieldMapping[]
}

/**
 * `fields`: those of the table. It keeps numbers and flags in one way, while servers write them in several. `findRecords`:
 * its rows, with a gap for the one that is being filled.
 */
export function checkImportRowAgainstTable(
  mappings: readonly ImportFieldMapping[],
  source: JsonMap,
  fields: readonly FieldDefinition[],
  findRecords: () => readonly (JsonMap | undefined)[],
): Clash | undefined {
  const checked = mappings
    .filter((mapping) => (mapping.exists_check || mapping.same_check) && mapping.source in source)
    .map((mapping) => {
      const field = fields.find(({ dataKey }) => dataKey === mapping.target)
      const value = source[mapping.source]
      return { ...mapping, text: textOf(field ? readFieldValue(field, value) : value) }
    })
  if (!checked.length) return undefined
  const unique = checked.filter(({ exists_check }) => exists_check)
  const shared = checked.filter(({ same_check }) => same_check)
  for (const [index, record] of findRecords().entries()) {
    if (!record) continue
    const agrees = ({ target, text }: { target: string; text: string }) =>
      equalsIgnoringCase(text, textOf(record[target]))
    const otherNumber = index + 1
    if (unique.length && unique.every(agrees)) {
      return { message: 'common.import_check_duplicate', otherNumber, fields: unique }
    }
    if (!shared.every(agrees)) {
      return { message: 'common.import_check_equal', otherNumber, fields: shared }
    }
  }
  return undefined
}

/** Former rows that an import has found again: what others bring is not the same. */
export const foundAgain = new WeakSet<JsonMap>()

/** The former row beside goods that says the same as one that comes: it may be the very one. */
export function findFormerRow(
  { kind, above, table, bill, fields }: BillBlock,
  mappings: readonly ImportFieldMapping[],
  source: JsonMap,
) {
  // What belongs to goods comes and goes with them.
  if (kind.goods || above) return undefined
  const records = [...table.rows.values()]
    .filter((row) => isFormer(row, bill) && !foundAgain.has(row.data))
    .map(({ data }) => data)
  const all = mappings.map((one) => ({ ...one, exists_check: true, same_check: false }))
  const clash = checkImportRowAgainstTable(all, source, fields, () => records)
  return clash && records[clash.otherNumber - 1]
}

export function tellClash(
  { message, otherNumber, fields }: Clash,
  { block, detail, rowNumber }: { block: BillBlock; detail: ImportDetail; rowNumber: number },
) {
  const captions = fields.map(({ target }) => findShownField(block.fields, target)?.label ?? target)
  return translateKey(message, detail.import_desc, rowNumber, otherNumber, captions.join(','))
}
