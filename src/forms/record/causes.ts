import type { FormField } from './form-field'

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
