import { formatDateText, parseDateTimeValue } from '@/core/dates'
import { textOf } from '@/core/json'
import { Model } from '@/core/model'
import { translateKey } from '@/core/translations'

/** Message for a text that is no whole number of 32 bits; an empty one passes. */
export function validateInteger(text: string) {
  if (!text) return undefined
  const value = /^\s*[+-]?\d+\s*$/.test(text) ? Number(text) : NaN
  const fits = value >= -(2 ** 31) && value < 2 ** 31
  return fits ? undefined : translateKey('common.integer_required')
}

export interface FormItemOptions {
  label: string
  value?: unknown
  /** Each answers a message for a wrong text; the first message counts. */
  checks?: readonly ((text: string) => string | undefined)[]
  onChange?: (text: string) => void
  readOnly?: boolean
  hint?: string
  /** More than one: a field that grows with its text. */
  lines?: number
  /** Hides the text; a button shows it. */
  secret?: boolean
}

/** One field of a form that the app itself defines: holds the text and tells what is wrong with it. */
abstract class FormItem extends Model {
  abstract readonly kind: 'text' | 'number' | 'date'
  shown = true
  text: string
  private checked = false

  constructor(readonly options: FormItemOptions) {
    super()
    this.text = this.readValue(options.value)
  }

  protected readValue(value: unknown) {
    return textOf(value)
  }

  change(text: string) {
    if (text === this.text) return
    this.text = text
    this.options.onChange?.(text)
  }

  /** What is wrong, once the user has had the chance to fill in the field. */
  get problem() {
    return this.checked ? this.findProblem() : undefined
  }

  /** An empty text is wrong. */
  get required() {
    return Boolean(this.findProblem(''))
  }

  check() {
    this.checked = true
    return !this.findProblem()
  }

  private findProblem(text = this.text) {
    for (const check of this.options.checks ?? []) {
      const problem = check(text)
      if (problem) return problem
    }
    return undefined
  }
}

export class TextFormItem extends FormItem {
  readonly kind = 'text'
}

/** A whole number. */
export class NumberFormItem extends FormItem {
  readonly kind = 'number'

  constructor(options: FormItemOptions) {
    super({ ...options, checks: [validateInteger, ...(options.checks ?? [])] })
  }
}

/** A day, kept as "yyyy-MM-dd". */
export class DateFormItem extends FormItem {
  readonly kind = 'date'

  protected override readValue(value: unknown) {
    return formatDateText(parseDateTimeValue(value))
  }
}

export type AnyFormItem = TextFormItem | NumberFormItem | DateFormItem

/** Shows everything that is wrong; true when nothing is. */
export function checkFormItems(items: readonly AnyFormItem[]) {
  const wrong = items.filter((item) => item.shown && !item.check())
  return wrong.length === 0
}
