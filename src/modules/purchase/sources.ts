import { textOf } from '@/core/json'
import { kindOf } from '@/bills/model/record-kinds'
import type { EditRules, ImportOffer } from '@/bills/model/edit-rules'
import type { Bill } from '@/bills/model/bill'

/** What a purchase is made from, as its head says in "billtype". The company's form need not have that field. */
const sources: Readonly<Record<string, 'other' | 'contract' | 'task' | 'replenishment' | 'parts'>> =
  {
    '': 'other',
    '-1': 'other',
    0: 'contract',
    1: 'task',
    5: 'replenishment',
    7: 'parts',
  }

/** "billtype" by the event of the import that has filled the purchase. */
export const billTypes = {
  210150: 1,
  210151: 0,
  210152: 1,
  210153: 1,
  210156: 0,
  210157: 2,
  210159: 3,
  210161: 4,
  210162: 5,
  210163: 6,
  210181: 7,
}

const sourceOf = ({ head, model }: Bill, record = head?.data ?? {}) => ({
  source: sources[textOf(record.billtype)],
  goods: kindOf(model.module, record)?.name,
})

/** Which imports fit the goods that a purchase is for, and where it comes from. */
export const offersImport: EditRules['imports'] = ({ bill }) => {
  const offer: ImportOffer = ({ import_kind, import_ext_type }) => {
    const { source, goods } = sourceOf(bill)
    // Whoever has taken out all goods of the wrong task begins anew.
    const isOther = source === 'other' || !bill.goods?.table.rows.size
    const isFree = isOther || source === 'contract'
    const byKind: Record<number, boolean> = {
      210117: goods === 'accessory' && isFree,
      210106: goods === 'product' && isFree,
      210105: isOther,
      210112: goods === 'accessory' && isOther,
    }
    for (const kind of [210119, 210181, 210107, 210108]) {
      byKind[kind] = goods === 'product' && isOther
    }
    const byGoods: Record<number, boolean> = {
      1: goods === 'product',
      2: goods === 'accessory',
      3: false,
    }
    return byKind[import_kind] ?? byGoods[import_ext_type] ?? true
  }
  return offer
}

/** The contract and the task that it is made for. */
export function numberVariables(bill: Bill) {
  const goods = bill.goods?.recordsOf() ?? []
  const firstOf = (name: string) =>
    [...goods, bill.head?.data ?? {}].map((record) => textOf(record[name])).find(Boolean) ?? ''
  return { OrderNo: firstOf('contractno'), TaskNo: firstOf('taskno') }
}

/** The import that brings the goods of what the purchase is made from. */
export const feedFromSource: EditRules['feed'] = (importKind, _sourceId, { bill, record }) => {
  const { source, goods = 'product' } = sourceOf(bill, record)
  const ofContract: Record<string, number> = {
    product: importKind === 210119 ? 210120 : 210101,
    accessory: 210104,
    material: 210109,
  }
  const ofTask: Record<string, number> = { product: 210102, accessory: 210113, material: 210114 }
  const kinds = {
    contract: ofContract[goods],
    task: ofTask[goods],
    replenishment: 210136,
    parts: 210182,
    other: undefined,
  }
  const feeding = source && kinds[source]
  return feeding ? { importKind: feeding } : undefined
}
