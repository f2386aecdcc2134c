import { textOf, type JsonMap } from '@/core/json'
import type { FieldDefinition } from '@/forms/fields/definition'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import type { BillBlock } from '../../model/bill-block'
import { findDetails } from '../rows/block-rows'

/** How many rows the server tells at once. */
const PAGE_SIZE = 50

/** `parent`: the row of the part above that the link begins with. */
export function listLinkedRows(block: BillBlock, parent?: JsonMap) {
  const open = findDetails(block, parent)
  return new PagedRows<JsonMap>({
    rowKey: (row) => Number(row[block.keyField] ?? 0),
    pageSize: PAGE_SIZE,
    query: (page) => loadLinkedData(block, page, parent),
    ...(open && { open }),
  })
}

/** Gets one page of what a link leads to. `parent`: the row of the part above that it begins with. */
async function loadLinkedData(
  block: BillBlock,
  { index: page_index, signal }: PageRequest<JsonMap>,
  parent?: JsonMap,
) {
  const { bill, entry, forms, keyField } = block
  const record = parent ?? bill.head?.data
  if (bill.id <= 0 || !record) return []
  await forms.load()
  // Several links can stand in one part, which has no records.
  const above = block.above?.kind.type === 'group' ? block.above.above : block.above
  const data = {
    id: Number(entry.id),
    manage_id: Number(entry.kind_id ?? 0),
    module_id: bill.model.module.module_id,
    bill_id: bill.id,
    cust_id: 0,
    arguments: buildLinkArguments(entry.arguments, record, (above ?? bill).fields),
    page_size: PAGE_SIZE,
    page_index,
  }
  const rows = await bill.session.loadDataList('customize/link-load', { data, signal })
  const first = (page_index - 1) * PAGE_SIZE + 1
  const records = rows.map((row, index) => ({ ...row, [keyField]: first + index }))
  if (page_index === 1) block.table.loadRows([])
  for (const record of records) block.table.putRowFromMap(record)
  return records
}

const textTypes = ['ftString', 'ftMemo', 'ftText']

function buildLinkArguments(
  names: unknown,
  record: JsonMap,
  fields: readonly Pick<FieldDefinition, 'field_name' | 'fieldType'>[],
) {
  return (Array.isArray(names) ? names.map(textOf) : []).filter(Boolean).map((name) => {
    const key = name.toLowerCase()
    const field = fields.find(({ field_name }) => field_name.toLowerCase() === key)
    const unicode = !!field && textTypes.includes(field.fieldType)
    return { name, value: textOf(record[key]), unicode }
  })
}
