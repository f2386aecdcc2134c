import type { FieldValue } from '../fields/types'
import type { FormField } from './form-field'

/** What is wrong with a value. It goes along into another version of the record. */
export interface ValueLack {
  readonly isIncomplete?: boolean
  /** The choice whose data have not come. */
  readonly unanswered?: { readonly value: FieldValue } | undefined
  readonly emptyReason?: string
}

/** Where the value of a field comes from; empty for that of the record. */
export interface ValueOrigin {
  readonly cause?: FormField | undefined
  /** Whether the user has had a hand in it, also if the program has written since. */
  readonly isEntered?: boolean | undefined
  /** What it got because it follows from other fields. */
  readonly workedOut?: { readonly value: FieldValue } | undefined
  readonly lack?: ValueLack | undefined
}

/** The field whose change is having its consequences right now. */
let cause: FormField | undefined

export const currentCause = () => cause

/** What is written now follows from a change of the field, and makes no sense without it. */
export function asConsequence<Result>(of: FormField | undefined, write: () => Result): Result {
  const before = cause
  cause = of?.cause ?? of
  try {
    return write()
  } finally {
    cause = before
  }
}
