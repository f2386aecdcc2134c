import type { JsonMap } from '@/core/json'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { ImportFieldValue } from '@/formulas/page'

/** Something that the user has done to a record, ready to be done again in a newer version of it. */
export interface CarriedChange {
  /** Missing where it is about a whole record. */
  field?: FormField
  /**
   * What somebody else has done to the same meanwhile, so that one of the two has to give way. Empty where it doesn't
   * show, and follows from something that does.
   */
  rival?: string | undefined
  /** The newer version has it by now: it only has to stay so, whatever follows from the other changes. */
  isThere?: boolean
  /** It puts in once more what the last save has sent. */
  isSentAgain?: boolean
  /** `values`: takes those that formulas have to hear of. */
  redo(values: ImportFieldValue[]): void
}

/** What the records held that a save has sent without hearing how it ended: the server may have it. */
export type SentRecords = ReadonlyMap<RecordRowModel, JsonMap>

/** What is known of the version that changes are carried from. */
export interface FormerVersion {
  /** Whether the field follows from others: it does so anew in the newer version. */
  isCalculated: (field: FormField) => boolean
  sent: SentRecords
  /** The new records that the server has by now, as it has them: maybe under other keys. */
  stored: Map<RecordRowModel, RecordRowModel>
  /** Those of which the other one has changed as much: what belongs to them gives way with them. */
  contested: Set<RecordRowModel>
}
