import { formatNumberText } from '@/core/decimals'
import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { toShownCaptions } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { FieldDefinition } from '@/forms/fields/definition'
import type { FormField } from '@/forms/record/form-field'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { showRefusalOrThrow } from '@/ui/overlay'
import { pickDayRange } from './day-range'

/** Names a search form of the server. */
interface QuerySchemeSource {
  module_id: number
  query_kind: number
  /** The kind of follow-up that is searched. */
  track_id?: number | undefined
  /** Whether a field is kept from the user; its name is in lower case. What he finds by it would tell its value. */
  isSecret?: (fieldName: string) => boolean
}

/** By the server's numbers: what a condition asks for, whatever its type. */
const inputModes: Record<number, JsonMap> = {
  1: { dict_name: 'DictUser' },
  2: { dict_name: 'DictBoolean' },
  3: { data_type: 0, dict_name: '' },
  4: { dict_name: 'DictOrganize' },
  9: { dict_name: 'DictCustFast' },
  10: { dict_name: 'DictInputProduct' },
}

/** Whether the server knows the number. Those without a row above only say how it compares. */
const isInputMode = (mode: number) => (mode >= 1 && mode <= 11) || (mode >= 994 && mode <= 999)

/** The types of conditions, by the server's numbers. */
const TEXT = 1
const DATE = 4
const longTexts = [6, 7]

/** By the server's numbers: how a condition is filled in. */
const ONE_LINE = 1
const SEVERAL = 5
const DAY = 31
const SCANNED = 51

/** The server writes defaults as people read them, or as JSON does. */
const flagWords: Record<string, string> = { 是: '1', 否: '0', true: '1', false: '0' }

/** The conditions by which records can be searched, as the user has filled them in. */
export class QueryScheme extends Model {
  readonly id: number
  readonly query_detail_id: number
  readonly module_id: number
  readonly query_kind: number
  /** The conditions are its fields. */
  readonly row: RecordRowModel
  /** The conditions for the tables below the records. */
  readonly sub_detail: readonly QueryScheme[]
  /** Whether something must be searched for: nobody looks through all that there is. */
  needsCondition = false
  /** Of the conditions, in their order. */
  private readonly ids: readonly number[]

  constructor(map: JsonMap) {
    super()
    const conditions = listMaps(map.fields)
    this.id = Number(map.id ?? 0)
    this.query_detail_id = Number(map.query_detail_id ?? 0)
    this.query_kind = Number(map.query_kind ?? 0)
    this.module_id = Number(map.module_id ?? 0)
    this.ids = conditions.map(({ id }) => Number(id ?? 0))
    this.row = new RecordRowModel(0, this.id)
    if (conditions.length) this.row.rebuildFormFields(readConditions(conditions))
    this.sub_detail = listMaps(map.sub_detail).map((below) => new QueryScheme(below))
    this.joinDays()
  }

  /** Gets a search form with its defaults filled in. */
  static async load(
    session: UserSession,
    { track_id = 0, isSecret = () => false, ...source }: QuerySchemeSource,
  ) {
    const data = { ...source, track_id, scheme_id: 0 }
    // Without conditions there may be no answer, and no server need say again whose search form it is.
    const map = await session.loadData('query/fields', { data })
    const scheme = new QueryScheme({
      ...leaveOutConditions(map, isSecret),
      module_id: map?.module_id || source.module_id,
      query_kind: map?.query_kind || source.query_kind,
    })
    scheme.needsCondition = track_id > 0
    const fields = scheme.all.flatMap(({ row }) => row.fields)
    try {
      await dictionaryCache(session).loadDictionaries(fields.map(({ dict_name }) => dict_name))
    } catch (error) {
      // The other conditions can be used without them, but a default that is no key finds nothing.
      if (fields.some(lacksKeyOfDefault)) showRefusalOrThrow(error)
      debugLog(error)
    }
    for (const field of fields) fillInDefault(field)
    return scheme
  }

  /** Itself and all that lie below it. */
  get all(): QueryScheme[] {
    return [this, ...this.sub_detail.flatMap((below) => below.all)]
  }

  get isShown() {
    return this.row.fields.some(({ is_visible }) => is_visible)
  }

  /** Whether the user finds anything to fill in. */
  get hasConditions() {
    return this.all.some(({ isShown }) => isShown)
  }

  /** What the user searches for, to be read. */
  get summary() {
    return this.all.flatMap(({ row }) =>
      row.fields
        .filter((field) => field.is_visible && toSentText(field) && !isOff(field))
        .map((field) => {
          if (isSwitch(field)) return field.label
          return `${field.label}: ${toShownCaptions(field.dict_name, field.text)}`
        }),
    )
  }

  /** Why nobody can search like this yet; empty when one can. */
  get problem() {
    const { fields, sub_detail } = this.buildQuery()
    if (!this.needsCondition || fields.length || sub_detail.length) return ''
    return `${translateKey('tracking.please_enter_criteria')}!`
  }

  /** Empties all conditions that the form offers, also those with a default. Hidden ones are again as they came. */
  reset() {
    for (const field of this.all.flatMap(({ row }) => row.fields)) {
      field.setFieldValue(field.definition.is_visible ? undefined : field.loadedValue)
    }
  }

  buildQuery() {
    return {
      id: this.id,
      module_id: this.module_id,
      query_kind: this.query_kind,
      scheme_id: 0,
      fields: this.buildQueryConditionValues(),
      sub_detail: this.buildSubDetail(),
    }
  }

  private buildQueryConditionValues() {
    return this.row.fields
      .map((field, place) => ({ id: this.ids[place], value: toSentText(field) }))
      .filter(({ value }) => value)
  }

  private buildSubDetail(): JsonMap[] {
    return this.sub_detail.flatMap((scheme) => {
      const { id, query_detail_id, query_kind } = scheme
      const fields = scheme.buildQueryConditionValues()
      const below = scheme.buildSubDetail()
      if (!fields.length && !below.length) return []
      return [
        { id, query_detail_id, query_kind, fields, ...(below.length && { sub_detail: below }) },
      ]
    })
  }

  /** Two days for one field are the first and the last one. */
  private joinDays() {
    const { fields } = this.row
    for (const [place, from] of fields.entries()) {
      const to = fields[place + 1]
      if (from.fieldType !== 'ftDateTime' || to?.field_name !== nameAgain(from.field_name)) continue
      from.openPicker = to.openPicker = () => pickDayRange(from, to)
    }
  }
}

/** Hidden ones stay: only the company fills them in. */
function leaveOutConditions(map: JsonMap = {}, isSecret: (fieldName: string) => boolean): JsonMap {
  return {
    ...map,
    fields: listMaps(map.fields).filter(
      ({ field_name, is_hide }) => isTrue(is_hide) || !isSecret(textOf(field_name).toLowerCase()),
    ),
    sub_detail: listMaps(map.sub_detail).map((below) => leaveOutConditions(below, isSecret)),
  }
}

function readConditions(maps: readonly JsonMap[]) {
  const values = new Map<string, unknown>()
  const definitions = maps.map((map) => {
    let field_name = textOf(map.field_name)
    while (values.has(field_name.toLowerCase())) field_name = nameAgain(field_name)
    values.set(field_name.toLowerCase(), map.value)
    return readCondition({ ...map, field_name })
  })
  return { definitions, data: Object.fromEntries(values) }
}

/** A field can have several conditions, and each keeps its own value. */
const nameAgain = (name: string) => `${name}+`

function readCondition(map: JsonMap) {
  const type = Number(map.field_type)
  return new FieldDefinition({
    ...map,
    // What long texts hold is searched for by a short one.
    data_type: longTexts.includes(type) ? TEXT : type,
    is_visible: !isTrue(map.is_hide),
    control_type: controlOf(map),
    // The server doesn't tell how many decimals a number has.
    precision: 6,
    ...inputModes[Number(map.input_mode)],
  })
}

function controlOf({ field_type, input_mode, dict_name, is_multi_select }: JsonMap) {
  const type = Number(field_type)
  if (type === DATE) return DAY
  // A text of which nothing more is known can also be scanned.
  if (type === TEXT && !textOf(dict_name) && !isInputMode(Number(input_mode))) return SCANNED
  return isTrue(is_multi_select) ? SEVERAL : ONE_LINE
}

const isFlag = ({ fieldType, dict_name }: FormField) =>
  fieldType === 'ftBool' || /^dictboolean$/i.test(dict_name)

const lacksKeyOfDefault = (field: FormField) =>
  !!field.definition.default_value && !!field.dict_name && !field.dictionary && !isFlag(field)

function fillInDefault(field: FormField) {
  const { dictionary, definition } = field
  const text = definition.default_value
  const plain = (isFlag(field) && flagWords[text]) || text
  const key = dictionary?.savesKeys ? dictionary.getDictionaryKeyByValue(plain) : undefined
  if (field.value === undefined && plain) field.setFieldValue(key ?? plain)
}

/** Empty for a condition that doesn't count. No number, and a flag that is off, do only in place of a default. */
function toSentText(field: FormField) {
  const { value, definition } = field
  if ((value === 0 || isOff(field)) && !definition.default_value) return ''
  if (value instanceof Uint8Array || value === undefined) return ''
  return typeof value === 'number' ? formatNumberText(value) : `${value}`.trim()
}

const isSwitch = ({ fieldType, isFromDictionary }: FormField) =>
  fieldType === 'ftBool' && !isFromDictionary

const isOff = (field: FormField) => isSwitch(field) && field.value === '0'
