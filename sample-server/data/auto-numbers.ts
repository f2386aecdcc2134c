import { billModules } from './modules/index.ts'
import type { BillModule } from './modules/module.ts'

/** The kinds of parts that a number is made of, by their numbers on the wire. */
const ruleTypes = { fixed: 1, variant: 2, dictionary: 3, code: 4, datetime: 5, field: 6 }

const rule = (
  id: number,
  type: keyof typeof ruleTypes,
  text: string,
  options: { length?: number; dictionary?: string; related?: string; column?: string } = {},
) => ({
  id,
  rule_id: id,
  name: '',
  rule_type: ruleTypes[type],
  rule_str: text,
  rule_len: options.length ?? 0,
  dict_name: options.dictionary ?? '',
  relate_ids: options.related ?? '',
  relate_fields: options.column ?? '',
  is_break_auto_num: 0,
})

type Rule = ReturnType<typeof rule>

const config = (
  id: number,
  [power_id, child_no]: [power: number, child: number],
  auto_create_mode: number,
  rules: Rule[],
  auto_num_mode = 0,
) => ({
  id,
  power_id,
  child_no,
  auto_num_mode,
  auto_create_mode,
  rules: rules.map((entry) => ({ ...entry, power_id, child_no })),
})

const atOnce = 1
const onSave = 2
const onRequest = 0

/** How what is no bill is numbered. */
const otherConfigs = [
  config(1, [100, 0], atOnce, [rule(1, 'fixed', 'C'), rule(2, 'code', '', { length: 5 })]),
  config(2, [501, 0], onRequest, [
    rule(3, 'dictionary', '', { dictionary: '公有字典：产品大类', column: 'Letter' }),
    rule(4, 'code', '', { length: 4, related: '3' }),
  ]),
  config(12, [0, 12], onRequest, [
    rule(8, 'fixed', 'YH-'),
    rule(9, 'datetime', 'yymm'),
    rule(10, 'fixed', '-'),
    rule(11, 'code', '', { length: 2, related: '9' }),
  ]),
]

/** Bills are counted in each month; of a module with kinds of bills each kind has a rule of its own. */
const configsOf = ({ moduleId, numberPrefix, numbering = [moduleId, 0], kinds }: BillModule) =>
  (numberPrefix ? (kinds?.rights ?? [0]) : []).map((_, kind) => {
    const [power, child] = numbering
    const id = moduleId * 10 + kind
    return config(id, [power, child + kind], onSave, [
      rule(id * 10 + 1, 'fixed', `${numberPrefix}${kind ? `${kind}-` : ''}`),
      rule(id * 10 + 2, 'datetime', 'yymm'),
      rule(id * 10 + 3, 'code', '', { length: 4, related: `${id * 10 + 2}` }),
    ])
  })

/** How the records of the company are numbered. */
export const autoNumberConfigs = () => [...otherConfigs, ...billModules.flatMap(configsOf)]

/** The numbers of one type of product. */
export const productTypeConfig = config(90, [9999, 1], onRequest, [
  rule(12, 'fixed', 'K'),
  rule(13, 'code', '', { length: 6 }),
])

export const autoNumberDictionaries = [
  {
    id: 1,
    dict_type: 1,
    name: 'ProductArea',
    c_name: '产品大类',
    entries: [
      { key: '1', value: '厨房用品', extra: { letter: 'K' } },
      { key: '2', value: '园艺用品', extra: { letter: 'G' } },
    ],
  },
  {
    id: 2,
    dict_type: 0,
    name: 'Season',
    c_name: '季节',
    entries: [
      { key: 'SS', value: '春夏' },
      { key: 'AW', value: '秋冬' },
    ],
  },
]
