import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showFailure } from '@/ui/overlay'
import type { FieldDefinition } from '../fields/definition'
import type { FieldValue } from '../fields/types'
import { loadAutoNumberConfig, type AutoNumberConfig, type AutoNumberRule } from './configs'
import { chooseAutoNumberDictionaryValue } from './dictionaries'

// The server reads these marks in what it is told of a number.
const SERIAL = '\u0001'
const SEPARATOR = '\u0003'
const UNFINISHED = '\u0004'
const TEMPLATE_END = '\u0005'

/** Stands for the signed-in user in the rules. */
const OPERATOR = 'opcode'

/** What numbering needs of a record. */
export interface NumberedRecord {
  readonly isNew: boolean
  readonly owner: NumberedRecord | undefined
  findFormField(name: string | undefined): NumberedField | undefined
}

interface NumberedField {
  readonly row: NumberedRecord
  readonly definition: FieldDefinition
  readonly value: FieldValue
  readonly is_readonly: boolean
  /** A value that is there from the start. */
  setFieldValue(value: unknown): void
  /** One that counts as a change. */
  setFormFieldValue(value: unknown): void
}

interface AutoNumberOptions {
  /** The module whose numbers these are, or 0 for a field that the company added. */
  powerId: number
  childNo: number
  field: NumberedField
}

/**
 * Numbers the records of a form. The user sees asterisks in place of the serial number, which only the server can give;
 * where they stand, and which series they belong to, it reads in a companion field.
 */
export class AutoNumberField extends Model {
  /** What the page knows and the rules may ask for, by name. */
  variables: () => Record<string, string> = () => ({})
  private config: AutoNumberConfig | undefined
  /** What the last save has put in, and what the user has chosen for it, by the ids of the rules. */
  private numberOfSave = ''
  private readonly choicesOfSave = new Map<number, string>()
  private readonly loaded: Promise<void>

  constructor(private readonly options: AutoNumberOptions) {
    super()
    this.loaded = this.loadAutoNumberRules()
  }

  /** Whether nobody but the rules numbers the field. */
  get isLocked() {
    return this.config?.createMode === 'save' || this.isGenerated
  }

  /** Whether the user may type a number. */
  get allowsInput() {
    const { field } = this.options
    const { is_custom, controlType } = field.definition
    const isFixed = is_custom && controlType === 'ctAutoNumReadOnly'
    return !field.is_readonly && !isFixed && !this.config?.onlyAuto
  }

  /** Whether the user may ask for a number. */
  get canGenerate() {
    return !this.options.field.is_readonly && !!this.config
  }

  /** Shows a new record's number as soon as it opens, where the rules say so and nobody has given it one. */
  async previewAutoNumber() {
    await this.loaded
    const { field } = this.options
    if (!this.comesAtOnce || field.value) return
    const { companion } = this
    await this.tryToCompose(({ number, allocation }) => {
      field.setFieldValue(number)
      companion?.setFieldValue(allocation)
    })
  }

  /**
   * Numbers a new record that is being saved without one. If the last save has not gone out, what its number was made of
   * may have changed since.
   */
  async fixAutoNumberBeforeSave() {
    await this.loaded
    const { field } = this.options
    if (!field.row.isNew || (field.value && field.value !== this.numberOfSave)) return
    const isLate = !this.config
    // The rules may have been refused when the record was opened.
    if (isLate) await this.loadAutoNumberRules()
    if (this.config?.createMode === 'save' || (isLate && this.comesAtOnce)) {
      await this.tryToCompose((composed) => {
        this.take(composed)
        this.numberOfSave = composed.number
      }, this.choicesOfSave)
    }
  }

  /** The user asks for a number. */
  async generateAutoNumber() {
    const composed = this.canGenerate && (await this.compose())
    if (composed) this.take(composed)
  }

  /** A number that came from elsewhere must reach the server as it is. */
  forgetAllocation() {
    if (this.companion?.value) this.companion.setFormFieldValue(undefined)
  }

  private async loadAutoNumberRules() {
    const { powerId, childNo, field } = this.options
    try {
      this.config = await loadAutoNumberConfig(powerId, childNo, field.definition.is_custom)
    } catch (error) {
      debugLog('loadAutoNumberRules: ', error)
    }
  }

  private get comesAtOnce() {
    return this.config?.createMode === 'insert' || this.isGenerated
  }

  private get isGenerated() {
    const { is_custom, controlType } = this.options.field.definition
    return is_custom && controlType === 'ctAutoNumAutoGen'
  }

  private get companion() {
    const { row, definition } = this.options.field
    return row.findFormField((definition.is_custom ? '_' : '__') + definition.field_name)
  }

  /** Nobody is kept from opening or saving a record for want of a number. */
  private async tryToCompose(
    take: (composed: ComposedNumber) => void,
    choices?: Map<number, string>,
  ) {
    try {
      const composed = await this.compose(choices)
      if (composed) take(composed)
    } catch (error) {
      showFailure(error)
    }
  }

  private take({ number, allocation }: ComposedNumber) {
    this.options.field.setFormFieldValue(number)
    this.companion?.setFormFieldValue(allocation)
  }

  /** Answers nothing when a part is missing that the user did not choose. `choices`: what he need not choose again. */
  private async compose(choices = new Map<number, string>()): Promise<ComposedNumber | undefined> {
    const { powerId, childNo } = this.options
    const rules = this.config?.rules ?? []
    const parts: string[] = []
    for (const rule of rules) {
      const text =
        rule.type === 'dictionary' ? await this.choosePart(rule, choices) : this.partText(rule)
      if (text === undefined) return undefined
      parts.push(text)
    }
    const template = parts.join('')
    if (!template) return undefined
    const number = template.replaceAll(SERIAL, '').replaceAll(UNFINISHED, '')
    const serial = rules.findLast(({ type }) => type === 'code')
    if (!serial) return { number, allocation: undefined }

    const start = template.indexOf(SERIAL)
    const series = serial.relatedIds
      .map((id) => rules.findIndex((rule) => rule.id === id && rule.type !== 'code'))
      .filter((index) => index >= 0)
    const allocation = [
      powerId,
      childNo,
      start + 1,
      template.indexOf(SERIAL, start + 1) - start - 1,
      [powerId, childNo, ...series.map((index) => parts[index])].join(SEPARATOR),
    ].join('\\')
    const isUnfinished = template.includes(UNFINISHED)
    const prefix = isUnfinished ? template.replaceAll(SERIAL, '') + TEMPLATE_END : ''
    return { number, allocation: prefix + allocation }
  }

  private async choosePart(rule: AutoNumberRule, choices: Map<number, string>) {
    const text = choices.get(rule.id) || (await chooseAutoNumberDictionaryValue(rule))
    if (text) choices.set(rule.id, text)
    return text || undefined
  }

  private partText({ type, text, length }: AutoNumberRule): string {
    switch (type) {
      case 'fixed':
        return text
      case 'code':
        return SERIAL + '*'.repeat(length) + SERIAL
      case 'datetime':
        return formatRuleDate(text, new Date())
      case 'variant':
        return this.variableText(text)
      case 'field':
        return this.fieldText(text)
      default:
        return ''
    }
  }

  private variableText(name: string) {
    const value = this.variables()[name] ?? ''
    if (!equalsIgnoringCase(name, OPERATOR)) return value
    const users = dictionaryCache().getCachedDictionary('DictUser')
    return users?.getDictionaryKeyByValue(value) || currentSession().userName
  }

  private fieldText(name: string) {
    if (equalsIgnoringCase(name, OPERATOR)) return currentSession().userName
    const own = this.options.field.row
    let row: NumberedRecord | undefined = own
    while (row && !row.findFormField(name)) row = row.owner
    const field = row?.findFormField(name)
    const text = textOf(field?.value).replace(/[\r\n]/g, '')
    const isUnfinished =
      row !== own && field?.definition.dataType === 'dtAutoNum' && text.includes('*')
    return isUnfinished ? UNFINISHED + text + UNFINISHED : text
  }
}

interface ComposedNumber {
  number: string
  /** Tells the server where the serial number goes; undefined: there is none. */
  allocation: string | undefined
}

/** In the rules "m" is the month and "n" the minute. */
function formatRuleDate(pattern: string, date: Date) {
  const parts: Record<string, number> = {
    y: date.getFullYear(),
    m: date.getMonth() + 1,
    d: date.getDate(),
    h: date.getHours(),
    n: date.getMinutes(),
    s: date.getSeconds(),
  }
  return pattern.replace(/([ymdhns])\1*/gi, (letters, letter: string) => {
    const digits = `${parts[letter.toLowerCase()]}`
    // One letter stands for them only where it is all of the pattern.
    if (/^yy$/i.test(letters) || /^y$/i.test(pattern)) return digits.slice(-2)
    return digits.padStart(letters.length, '0')
  })
}
