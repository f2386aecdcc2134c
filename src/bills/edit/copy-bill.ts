import { textOf, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import { copyGoodsPictures, type RowCopy } from '../product-images/copy-pictures'
import type { EditRules } from '../model/edit-rules'
import { setUpFields } from '../model/field-setups'
import { rulesOfRows } from '../rules/row-rules'

const ownOfEachRecord = /^_*(recguid|guid|createtime|createdate|status)$/
/** Some tables know their rows by these besides. */
const otherGuid = /^(supply|part)guid$/
/** By these the goods of a bill count for those that they were made from. A copy was made from none. */
const linksToSources = ['sourceguid', 'contractproductid']

/**
 * Makes a new record with all that another one holds, but for what only one can have. Its dates begin anew, and whoever
 * makes it looks after it.
 */
export async function copyBill(from: Bill, to: Bill) {
  const { fields, head = {} } = to.model.module
  const { id, bill_no, op_code, op_name } = fields
  const { approve_status, approve_flow, exec_status, change_count } = fields
  const { userName, personal_name } = to.session
  to.copiedFrom = from.id
  if (from.head && to.head) {
    const stages = [approve_status, approve_flow, exec_status, change_count ?? '']
    const own = [id, bill_no, op_code, op_name, ...stages, ...keyOfBill(from)]
    const keysOfRows = from.blocks.map(({ keyField }) => keyField)
    const begunAnew = [...automaticNumbers(from.fields, head), ...datesOfRecord(to.head, head)]
    to.head.applyFormData(withoutFields(from.head.data, [...own, ...keysOfRows, ...begunAnew]))
    setUpFields(to.head, { [op_code]: { value: userName }, [op_name]: { value: personal_name } })
    to.head.isUnsaved = true
    to.head.isCopy = true
  }
  await copyBlocks(from.blocks, to.blocks)
}

/** The field in which its goods keep its id. Some records have it themselves. */
const keyOfBill = ({ blocks }: Bill) =>
  blocks.flatMap(({ kind }) => (kind.goods && kind.masterKey) || []).slice(0, 1)

/** When it was made, and what nobody enters because it follows from what happens to the record. */
function datesOfRecord(record: RecordRowModel, { presets = {}, fields = {} }: EditRules) {
  const locked = Object.keys(fields).filter((name) => fields[name]?.readOnly)
  return [...Object.keys(presets), ...locked].filter(
    (name) => record.findFormField(name)?.fieldType === 'ftDateTime',
  )
}

/** A row that was put in, and where. */
interface PlacedCopy extends RowCopy {
  block: BillBlock
}

/** Copies all that belongs to a row to its copy in the same bill. */
export const copyWhatIsBelow = ({ childBlocks }: BillBlock, copy: RowCopy) =>
  copyBlocks(childBlocks, childBlocks, copy)

/** `owner`: a record and its copy, to copy only what belongs to it. Answers what has come in. */
async function copyBlocks(
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  owner?: RowCopy,
): Promise<PlacedCopy[]> {
  const placed: PlacedCopy[] = []
  for (const [index, block] of from.entries()) {
    const target = to[index]
    if (!target || !hasCopies(target) || (owner && !block.link)) continue
    await Promise.all([block.load(owner?.from.data), target.load(owner?.to.data)])
    const copies: RowCopy[] = []
    const rows = [...block.table.rows.values()]
    for (const row of rows.filter(({ data }) => block.belongsTo(data, owner?.from.data))) {
      // What is below a row keeps its links: they tell what it consists of.
      const links = owner ? [] : linksToSources
      const left = [...keysOfOwners(block, row.data), ...links]
      const copy = target.addCopy(withoutFields(valuesForCopy(block, row.data), left), owner?.to)
      if (copy) copies.push({ from: row, to: copy })
    }
    await copyGoodsPictures(block, target, copies)
    for (const copy of copies) {
      placed.push({ block: target, ...copy })
      placed.push(...(await copyBlocks(block.childBlocks, target.childBlocks, copy)))
    }
  }
  return placed
}

const hasCopies = (block: BillBlock) =>
  !!block.type.isCopied?.(block) && !block.kind.isOnlyToView && !block.kind.isHistory

/** By what a row names the bill that it belongs to, or the row above it. */
function keysOfOwners({ bill, kind, above }: BillBlock, row: JsonMap) {
  const { bill_no } = bill.model.module.fields
  const keys = [...keyOfBill(bill), 'billid', kind.masterKey ?? '', above?.kind.masterKey ?? '']
  if (textOf(row[bill_no]) === bill.billNo) keys.push(bill_no)
  // Fees name any bill so.
  if (textOf(row.contractno) === bill.billNo) keys.push('contractno', 'contractid')
  return keys
}

/** What another row of the same bill can take over. */
export function valuesForCopy({ kind, keyField, fields, pictures }: BillBlock, row: JsonMap) {
  const numbers = automaticNumbers(fields, rulesOfRows(kind))
  // Pictures that a row has of its own stay with it.
  const picture = pictures ? [] : ['__product_image_url']
  const values = withoutFields(row, [keyField, ...numbers, ...picture])
  // The server would take goods without a product for the same ones, and so their pictures.
  const isFree = !!pictures && !Number(row.productid)
  return isFree ? { ...values, specguid: newDatedGuid(), _imageid: undefined } : values
}

/** Each record has its own. */
const automaticNumbers = (fields: readonly FieldDefinition[], { numbers = {} }: EditRules) => [
  ...Object.keys(numbers),
  ...fields.flatMap(({ dataType, dataKey }) => (dataType === 'dtAutoNum' ? [dataKey] : [])),
]

/** With each field goes what the server keeps beside it, such as "_custname". */
function withoutFields(data: JsonMap, names: readonly string[]) {
  const plain = (name: string) => name.toLowerCase().replace(/^_+/, '')
  const left = new Set(names.map(plain))
  return Object.fromEntries(
    Object.entries(data)
      .filter(([name]) => !ownOfEachRecord.test(name) && !left.has(plain(name)))
      .map(([name, value]) => [name, otherGuid.test(name) ? newDatedGuid() : value]),
  )
}
