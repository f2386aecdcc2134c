import { addDecimals, formatNumberText } from '@/core/decimals'
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { OpenBill, BlockKind } from '@/bills/model/block-kind'
import type { BillBlock } from '@/bills/model/bill-block'
import type { EditRules } from '@/bills/model/edit-rules'
import { parseNumberText, readTypedNumber } from '@/forms/fields/numbers'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { scanCodeText } from '@/scan/open'
import { showTextInputSheet } from '@/ui/dialogs'
import { showInfoToast } from '@/ui/overlay'
import { openSelectionSheet } from '@/ui/sheets'
import { loadStockNames } from '@/warehouse/scanning/stock-names'

const numberOf = ({ data }: RecordRowModel, name: string) => Number(data[name]) || 0

/** How many more there are on the books than were found. */
const missingIn = (row: RecordRowModel) =>
  addDecimals(numberOf(row, 'amount'), -numberOf(row, 'actamount'))

/** Missing for who may not see what is on the books: it would count as nothing. */
function differenceIn(row: RecordRowModel) {
  const isKnown = 'amount' in row.data || row.findFormField('amount')
  return isKnown ? row.findFormField('caluamount') : undefined
}

/** The difference has no sign: its colour tells whether something lacks or is left over. */
function colourDifference(row: RecordRowModel) {
  const difference = differenceIn(row)
  const missing = missingIn(row)
  if (difference) {
    difference.valueColor = missing > 0 ? 'var(--danger)' : missing < 0 ? 'var(--primary)' : ''
  }
}

export const countedRows: EditRules = {
  prepare(row) {
    differenceIn(row)?.setFieldValue(Math.abs(missingIn(row)))
    colourDifference(row)
  },
  rules: {
    actamount: {
      run(_change, { row, fill }) {
        if (differenceIn(row)) fill({ caluamount: Math.abs(missingIn(row)) })
        colourDifference(row)
      },
    },
  },
}

/** Those that were counted since the bill was opened. */
const counted = new WeakSet<RecordRowModel>()

async function scanCountingBarcode(edited: OpenBill, block: BillBlock) {
  const code = await scanCodeText()
  if (!code) return
  const found = [...block.table.rows.values()].filter(
    ({ data }) => textOf(data.barcode) === code && textOf(data.goodscode),
  )
  const row = found.length > 1 ? await choosePlace(found) : found[0]
  if (!found.length) showInfoToast(translateKey('warehouse.product_not_found'))
  if (!row) return
  const text = await enterCountedQuantity(row)
  if (text === undefined) return
  if (parseNumberText(text) === undefined) return showInfoToast(translateKey('public.wrong_input'))
  await edited.prepareRow(block, row)
  const field = row.findFormField('actamount')
  field?.enterText(text)
  field?.finishInput()
  counted.add(row)
}

function enterCountedQuantity(row: RecordRowModel) {
  const { goodscode, specno, goodscname, actamount } = row.data
  const name = [goodscode, specno, goodscname].map(textOf).filter(Boolean).join(' ')
  // Some companies have their stock counted by people who don't know what to expect.
  const isShown = row.findFormField('amount')?.is_visible
  const stock = `${translateKey('warehouse.number_of_copies')}:${formatNumberText(numberOf(row, 'amount'))}`
  const before = counted.has(row) && translateKey('warehouse.already_counted', textOf(actamount))
  const question = translateKey('warehouse.please_enter_quantity') + (isShown ? `(${stock})` : '')
  return showTextInputSheet([name, question, before].filter(Boolean).join('\n'), {
    keyboard: 'decimal',
    maximumLines: 1,
    filter: readQuantity,
  })
}

/** Also keeps the commas: without them 7,5 would become 75. */
const readQuantity = (typed: string) => readTypedNumber(typed).replace(/[^.,0-9]/g, '')

/** The same article can lie in several places, and each is counted for itself. */
async function choosePlace(rows: readonly RecordRowModel[]) {
  const nameOf = await loadStockNames(['DictStorage', 'Dict_Location'])
  const options = rows.map((row, index) => {
    const { instorageid, locationid, lotno } = row.data
    const place = [nameOf('DictStorage', instorageid), nameOf('Dict_Location', locationid)]
    const mark = counted.has(row) ? '✓' : ''
    return { key: `${index}`, text: [...place, textOf(lotno), mark].filter(Boolean).join(' ') }
  })
  const title = translateKey('warehouse.cargo_space')
  const chosen = await openSelectionSheet(options, { title })
  return chosen && rows[Number(chosen.key)]
}

/** Article after article: its code is scanned, then its quantity is entered. */
export const countByScanning: BlockKind['scans'] = (edited, block) => [
  {
    title: translateKey('common.scan'),
    image: 'scan',
    action: () => void scanCountingBarcode(edited, block),
  },
]
