import { areaSearchForms } from './area-search.ts'
import { searchCaptions } from '../bills/search.ts'
import type { Text } from '../texts.ts'
import { chartTexts } from './charts.ts'
import { departments, positions } from './company.ts'
import { countries } from './countries.ts'
import { currencies } from './currencies.ts'
import { groupNames } from './forms/form.ts'
import { groupsOf, makeForms } from './forms/index.ts'
import { importCaptions } from './imports.ts'
import { boxesOfCustomer, mailBoxes } from './mail-boxes.ts'
import { billModules } from './modules/index.ts'
import { ports } from './ports.ts'
import { products } from './products.ts'
import { paymentTerms, tradeTerms } from './terms.ts'
import { units } from './units.ts'
import { todoKinds, warnings } from './workspace.ts'

/** What the company calls the goods of its bills, and the tables and forms that it has added itself. */
const addedForms: Text[] = [
  { zh: '货品', en: 'Goods' },
  { zh: '验货安排', en: 'Inspections' },
  { zh: '验货报告', en: 'Inspection reports' },
  { zh: '银行信息', en: 'Bank details' },
  { zh: '包装要求', en: 'Packing' },
  { zh: '关联数据', en: 'Linked data' },
  { zh: '客户往来', en: 'Customer history' },
  { zh: '客户的合同', en: 'Contracts' },
  { zh: '客户的报价', en: 'Quotations' },
  { zh: '产品档案', en: 'Product record' },
  { zh: '主图', en: 'Main picture' },
  { zh: '细节图', en: 'Detail' },
  { zh: '包装图', en: 'Packing' },
  { zh: '大货跟单', en: 'Order follow-up' },
  { zh: '样品跟单', en: 'Sample follow-up' },
  { zh: '信用证单据', en: 'LC documents' },
  { zh: '跟单节点', en: 'Steps' },
  { zh: '未完成', en: 'Open' },
  { zh: '产品大类', en: 'product group' },
]

/** What stands in dictionaries of plain texts and is printed for customers. */
const printedTexts: Text[] = [
  { zh: '一般贸易', en: 'General trade' },
  { zh: '来料加工', en: 'Processing of supplied materials' },
  { zh: '进料加工', en: 'Processing of imported materials' },
  { zh: '允许', en: 'Allowed' },
  { zh: '不允许', en: 'Not allowed' },
  { zh: '整箱', en: 'FCL' },
  { zh: '拼箱', en: 'LCL' },
  ...new Map(
    products.flatMap(({ specs }) => specs.map(({ colour }) => [colour.zh, colour] as const)),
  ).values(),
]

/** The English of what the server itself sends in Chinese. */
export const languagePack: Text[] = [
  ...addedForms,
  ...printedTexts,
  ...groupNames,
  ...makeForms().flatMap(({ fields }) => fields.map(({ caption }) => caption)),
  ...billModules.flatMap(({ main, answers, boxes, tasks = [] }) => [
    ...tasks.map(({ name }) => name),
    ...groupsOf(main).map(({ caption }) => caption),
    ...(answers ? [answers.caption] : []),
    ...boxes.map(({ name }) => name),
  ]),
  ...[...billModules, ...Object.values(areaSearchForms)].flatMap(searchCaptions),
  ...importCaptions,
  ...[...todoKinds, ...warnings].map(({ label }) => label),
  ...chartTexts,
  ...[...mailBoxes, ...boxesOfCustomer].map(({ name }) => name),
  ...[
    departments,
    Object.values(positions),
    countries,
    currencies,
    ports,
    tradeTerms,
    paymentTerms,
    units,
  ].flatMap((records) => records.map(({ name }) => name)),
]
