import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { loadCached } from '@/core/session/load-cached'

/** `insert`: a new record shows its number at once; `save`: it gets one when it is saved. */
type AutoCreateMode = 'none' | 'insert' | 'save'
type RuleType = 'none' | 'fixed' | 'variant' | 'dictionary' | 'code' | 'datetime' | 'field'

const createModes: Record<string, AutoCreateMode> = { 1: 'insert', 2: 'save' }
const ruleTypes: Record<string, RuleType> = {
  1: 'fixed',
  2: 'variant',
  3: 'dictionary',
  4: 'code',
  5: 'datetime',
  6: 'field',
}
const ONLY_AUTO = '1'

/** One part of a number. */
export interface AutoNumberRule {
  id: number
  type: RuleType
  /** The text itself, a date pattern, or the name of a field or variable. */
  text: string
  /** How many digits the serial number has. */
  length: number
  dictionary: string
  /** The parts that each have their own series of serial numbers. */
  relatedIds: number[]
  /** The column of a dictionary that gives the part its text. */
  relatedField: string
}

/** How the numbers of one kind of record are made. */
export interface AutoNumberConfig {
  id: number
  powerId: number
  childNo: number
  onlyAuto: boolean
  createMode: AutoCreateMode
  rules: AutoNumberRule[]
}

/** The numbers of a product type are kept apart from those of the modules. */
const PRODUCT_TYPE_POWER = 9999

export async function loadAutoNumberConfig(powerId: number, childNo: number, isCustom: boolean) {
  if (powerId === PRODUCT_TYPE_POWER) {
    const own = await fetchConfigs({ power_type: 1, power_id: powerId, child_no: childNo })
    return own?.[0]
  }
  const configs = await loadCached('AutoNumberConfig', () => fetchConfigs({ power_type: 0 }))
  return isCustom && powerId === 0 && childNo >= 1
    ? configs?.find(({ id }) => id === childNo)
    : configs?.find((config) => config.powerId === powerId && config.childNo === childNo)
}

async function fetchConfigs(data: JsonMap) {
  const rows = await currentSession().getPostDataList('autonumber/list', { data })
  return rows?.filter(isJsonMap).map(parseAutoNumberConfig)
}

function parseAutoNumberConfig(row: JsonMap): AutoNumberConfig {
  const rules = listMaps(row.rules)
  return {
    id: Number(row.id),
    powerId: Number(row.power_id ?? 0),
    childNo: Number(row.child_no ?? 0),
    onlyAuto: textOf(row.auto_num_mode) === ONLY_AUTO,
    createMode: createModes[textOf(row.auto_create_mode)] ?? 'none',
    rules: rules.map(parseAutoNumberRule),
  }
}

function parseAutoNumberRule(row: JsonMap): AutoNumberRule {
  return {
    id: Number(row.id),
    type: ruleTypes[textOf(row.rule_type)] ?? 'none',
    text: textOf(row.rule_str),
    length: Number(row.rule_len ?? 0),
    dictionary: textOf(row.dict_name),
    relatedIds: textOf(row.relate_ids).split(';').filter(Boolean).map(Number),
    relatedField: textOf(row.relate_fields).toLowerCase(),
  }
}
