import { toRaw } from 'vue'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { RowModels } from '@/forms/record/row-models'
import type { Bill } from '../model/bill'
import { withBlocksBelow, type BillBlock } from '../model/bill-block'

/**
 * Remembers all records of a bill, and the files below one of its parts. What it answers goes back to them in one go: no
 * formula and no rule hears of it. `added`: a row that has just been put in, and is gone then.
 */
export function rememberBill(bill: Bill, edited: BillBlock, added?: RecordRowModel): () => void {
  const tables = withBlocksBelow(bill.blocks).map(({ table }) => table)
  const below = withBlocksBelow(edited.childBlocks)
  const goBack = [
    ...[...bill.table.rows.values()].map(rememberRow),
    ...tables.map((table) => rememberTable(table, added)),
    ...below.flatMap(({ files, directories }) => [rememberList(files), rememberList(directories)]),
  ]
  return () => goBack.forEach((restore) => restore())
}

function rememberTable(table: RowModels, added?: RecordRowModel) {
  const rows = [...table.rows].filter(([, row]) => row !== added)
  const removed = [...table.removedRows]
  const known = new Map([...rows, ...removed])
  const goBack = [...known.values()].map(rememberRow)
  return () => {
    const isStored = (row: RecordRowModel) => !row.isNew || !row.isUnsaved
    const late = [...table.rows, ...table.removedRows].filter(
      ([id, row]) => !known.has(id) && row !== added && isStored(row),
    )
    for (const [, row] of late) {
      // The server need not have named all of its fields.
      for (const [name, value] of row.loadedValues) row.data[name] = value
      row.applyFormData(row.received)
    }
    for (const restore of goBack) restore()
    refill(table.rows, [...rows, ...late])
    refill(table.removedRows, removed)
    table.announceRows()
  }
}

function rememberRow(row: RecordRowModel) {
  const { isUnsaved } = row
  const data = { ...toRaw(row.data) }
  const loadedValues = new Map(row.loadedValues)
  const memories = [...row.memories].map((remember) => remember())
  const origins = new Map(
    [...loadedValues.keys()].map((name) => [name, row.findFormField(name)?.origin]),
  )
  /** The row may have been made ready for the user since: that stays, as it is done only once. */
  const valueOf = (name: string) => {
    if (loadedValues.has(name) || !row.findFormField(name)) return data[name]
    return row.loadedValues.has(name) ? row.loadedValues.get(name) : row.data[name]
  }
  return () => {
    for (const name of Object.keys({ ...row.data, ...data })) {
      if (row.data[name] !== data[name]) row.data[name] = valueOf(name)
    }
    for (const name of new Set([...row.loadedValues.keys(), ...loadedValues.keys()])) {
      const field = row.findFormField(name)
      if (field) field.origin = origins.get(name) ?? {}
    }
    if (row.loadedValues.size + loadedValues.size) refill(row.loadedValues, loadedValues)
    row.isUnsaved = isUnsaved
    for (const restore of memories) restore()
  }
}

function rememberList<Item extends object>(items: Item[]) {
  const before = items.map((item) => ({ item, values: { ...item } }))
  return () => {
    for (const { item, values } of before) Object.assign(item, values)
    items.splice(0, Infinity, ...before.map(({ item }) => item))
  }
}

function refill<Key, Value>(map: Map<Key, Value>, entries: Iterable<readonly [Key, Value]>) {
  map.clear()
  for (const [key, value] of entries) map.set(key, value)
}
