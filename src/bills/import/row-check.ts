import { textOf, type JsonMap } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { findShownField } from '@/forms/display/shown-field'
import type { BillBlock } from '../model/bill-block'
import type { ImportFieldMapping } from './definitions'
import type { ImportDetail } from '../model/import-scheme'

/** Why a row may not come in: another one has the same in some fields, or something else where all must agree. */
interface Clash {
  message: 'common.import_check_duplicate' | 'common.import_check_equal'
  /** Counted from 1. */
  otherNumber: number
  fields: readonly ImportFieldMapping[]
}

export function checkImportRowAgainstTable(
  mappings: readonly ImportFieldMapping[],
  source: JsonMap,
  findRecords: () => readonly JsonMap[],
): Clash | undefined {
  const checked = mappings.filter((mapping) => mapping.source in source)
  const unique = checked.filter(({ exists_check }) => exists_check)
  const shared = checked.filter(({ same_check }) => same_check)
  if (!unique.length && !shared.length) return undefined
  for (const [index, record] of findRecords().entries()) {
    const agrees = (mapping: ImportFieldMapping) =>
      equalsIgnoringCase(textOf(source[mapping.source]), textOf(record[mapping.target]))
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

export function tellClash(
  { message, otherNumber, fields }: Clash,
  { block, detail, rowNumber }: { block: BillBlock; detail: ImportDetail; rowNumber: number },
) {
  const captions = fields.map(({ target }) => findShownField(block.fields, target)?.label ?? target)
  return translateKey(message, detail.import_desc, rowNumber, otherNumber, captions.join(','))
}
