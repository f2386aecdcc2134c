// What lies in the warehouses is counted, article by article, on a copy of what the books say.
import { products } from '../products.ts'
import type { Row } from '../forms/form.ts'
import type { OwnWords } from '../forms/vocabulary.ts'
import { homeOf } from '../warehouses.ts'
import { billModule } from './bill.ts'
import { round } from './goods.ts'
import { abandon } from './movement.ts'
import { attachments } from './parts.ts'
import { series } from './sample-bills.ts'

const fixed = { is_readonly: true }

const specs = new Map(products.flatMap((product) => product.specs.map((spec) => [spec.code, spec])))

/** What is printed on the boxes. */
export const barcodeOf = ({ specno }: Row) => specs.get(`${specno}`)?.barCode ?? ''

const stockFields = 'barcode instorageid locationid lotno'
const stockWords: OwnWords = {
  barcode: ['条形码', 'Bar code', 'text', { ...fixed, length: 20 }],
  instorageid: ['仓库', 'Warehouse', 'DictStorage', fixed],
  locationid: ['货位', 'Location', 'Dict_Location', fixed],
  amount: ['账面数量', 'On the books', 'decimal', fixed],
  // Whatever the unit is called, it is that of the books.
  unitrate: ['每单位件数', 'Pieces per unit', 'decimal', { is_visible: false }],
}

const storedRow = (row: Row): Row => {
  const { warehouseId, placeId } = homeOf(row)
  return { barcode: barcodeOf(row), instorageid: warehouseId, locationid: placeId, lotno: '' }
}

/** What the copies of the sample company's past tell was made up, and is not what lies in its warehouses. */
const isInvented = ({ recguid, sourceguid }: Row) =>
  [recguid, sourceguid].some((guid) => `${guid}`.startsWith('line-'))

/** Copies of the stock, of which each is counted once. */
export const stockCopies = billModule(1, {
  caption: { zh: '库存副本', en: 'Stock copy' },
  prefix: 'FB',
  head: 'copyno storageid opcode! opname remark',
  words: {
    copyno: ['副本编号', 'Copy no.', 'text', { length: 50 }],
    opcode: ['复制人', 'Copied by'],
  },
  card: 'copyno, storageid, opcode createtime',
  goods: {
    master: 'checkid',
    key: 'propertyid',
    fields: stockFields,
    words: stockWords,
    card: 'goodscname, goodscode specno, locationid lotno, amount goodsunit',
    columns: 'goodscode specno goodscname instorageid locationid lotno amount goodsunit',
    values: (row) => ({ ...storedRow(row), amount: row.goodsnum }),
  },
  settings: {
    boxes: [],
    listPath: undefined,
    approvalType: 0,
    isShared: true,
    isWholeInLists: true,
  },
  bills: series({ count: 3, perDay: 1, isInternal: true, endedBefore: 1 }),
  values: () => ({ status: '0', approvestatus: '3', execstatus: '1' }),
})

export const counting = billModule(6361, {
  caption: { zh: '库存盘点', en: 'Stocktake' },
  prefix: 'PD',
  head: 'checkno writetime storageid opcode! opname remark',
  words: { opcode: ['盘点人', 'Counted by'] },
  card: 'checkno, storageid, opcode writetime',
  goods: {
    master: 'checkid',
    key: 'checkproductid',
    quantity: 'actamount',
    fields: `${stockFields} caluamount`,
    words: {
      ...stockWords,
      actamount: ['实盘数量', 'Counted', 'decimal'],
      caluamount: ['差异', 'Difference', 'decimal', fixed],
    },
    card: 'goodscname, goodscode specno, locationid lotno, amount actamount caluamount',
    columns: 'specno goodscname locationid amount actamount caluamount goodsunit lotno goodscode',
    values: (row) => ({ ...storedRow(row), amount: row.actamount, caluamount: 0 }),
  },
  parts: [attachments()],
  settings: {
    imports: [{ kind: 636106, from: 1, goods: { amount: 'amount', actamount: 'amount' } }],
    // What was counted holds from the approval on.
    stock: (goods) =>
      goods.map((row) => ({
        row,
        warehouseId: Number(row.instorageid),
        placeId: Number(row.locationid),
        lotNo: `${row.lotno ?? ''}`,
        quantity: round(Number(row.actamount) - Number(row.amount), 6),
        ...(!isInvented(row) && { copied: Number(row.amount) }),
      })),
    paths: { abandon },
  },
  bills: series({ count: 24, perDay: 1, isInternal: true }),
})
