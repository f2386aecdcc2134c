import type { JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { withBlocksBelow, type Bill, type BillBlock } from '../model/bill'

const ownOfEachRecord = /^_*(recguid|guid|createtime|createdate|status)$/
/** Some tables know their rows by these besides. */
const otherGuid = /^(supply|part)guid$/

/** Makes a new record with all that another one holds, but for what only one can have. Its dates begin anew. */
export async function copyBill(from: Bill, to: Bill) {
  const { fields, head = {} } = to.model.module
  const { id, bill_no, approve_status, approve_flow, exec_status, change_count } = fields
  const stages = [approve_status, approve_flow, exec_status, change_count ?? '']
  const own = [id, bill_no, ...stages, fields.op_code, fields.op_name]
  // The fields by which the rows of a bill name it.
  const masterKeys = withBlocksBelow(from.blocks).flatMap(
    ({ kind }) => kind.masterKey?.toLowerCase() ?? [],
  )
  const keysOfBill = ['billid', 'mainid', ...masterKeys]
  if (from.head && to.head) {
    const keysOfRows = from.blocks.map(({ keyField }) => keyField)
    const dates = Object.keys(head.presets ?? {}).filter(
      (name) => to.head?.findFormField(name)?.fieldType === 'ftDateTime',
    )
    const names = [...own.filter(Boolean), ...keysOfBill, ...keysOfRows, ...dates]
    to.head.applyFormData(withoutOwn(from.head.data, names))
    to.head.isUnsaved = true
  }
  await copyBlocks(from.blocks, to.blocks, [bill_no, ...keysOfBill])
}

/** `owner`: a record and its copy, to copy only what belongs to it. */
async function copyBlocks(
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  own: readonly string[],
  owner?: { from: RecordRowModel; to: RecordRowModel },
) {
  for (const [index, block] of from.entries()) {
    const target = to[index]
    if (!target || (owner && !block.link)) continue
    if (owner) await Promise.all([block.load(owner.from.data), target.load(owner.to.data)])
    for (const record of block.recordsOf(owner?.from.data)) {
      const row = block.table.rows.get(Number(record[block.keyField]))
      const copy = target.addRecord(withoutOwn(record, [block.keyField, ...own]), owner?.to)
      if (row && copy)
        await copyBlocks(block.childBlocks, target.childBlocks, own, { from: row, to: copy })
    }
  }
}

export function withoutOwn(data: JsonMap, names: readonly string[]) {
  return Object.fromEntries(
    Object.entries(data)
      .filter(([name]) => !ownOfEachRecord.test(name) && !names.includes(name.replace(/^_+/, '')))
      .map(([name, value]) => [name, otherGuid.test(name) ? newDatedGuid() : value]),
  )
}
