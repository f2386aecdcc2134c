/*
 * Checks how one record, and a table of records, keep track of what has changed between loads from
 * a server. The tests feed plain maps in and read back data, keys and listener calls, without a
 * page or a server. They share one set of three field definitions, while each builds its own rows,
 * so that no state passes between them but the cached arrangement of those fields.
 */
import { describe, expect, it, vi } from 'vitest'
import type { JsonMap } from '@/core/json'
import { parseFieldDefinitions } from '../fields/definition'
import { RecordRowModel } from './record-row-model'
import { changeRowsTogether, RowModels } from './row-models'

const definitions = parseFieldDefinitions([
  { field_name: 'ID', sys_type: 'int' },
  { field_name: 'goodsName', sys_type: 'nvarchar' },
  { field_name: 'goodsNum', sys_type: 'decimal', precision: 2 },
])

function openTable(records: JsonMap[] = []) {
  const table = new RowModels(1, () => ({ definitions }))
  table.loadRows(records)
  return table
}

/**
 * Gives the rows in the order of the map, so a comparison checks keys, values and order at once.
 */
const numbersIn = (table: RowModels) =>
  [...table.rows].map(([id, { data }]) => `${id} ${String(data.goodsnum)}`)

describe('a record', () => {
  it('tells whether it has changed, until the server sends it as it was saved', async () => {
    const row = new RecordRowModel(5, 1)
    row.rebuildFormFields({ definitions, data: { GoodsName: 'Spade', Extra: 1 } })
    await row.applyDefaultValues()
    expect([row.isModified, row.data]).toEqual([
      false,
      { id: 0, goodsname: 'Spade', goodsnum: 0, extra: 1 },
    ])
    // The loaded value stays 0 after two entries: it is what stood there before the first one, not
    // the 2 in between.
    const quantity = row.findFormField('GOODSNUM')
    quantity?.enterText('2.')
    quantity?.enterText('2.5')
    expect([row.isModified, quantity?.loadedValue, row.data.goodsnum]).toEqual([true, 0, 2.5])

    // This answer lacks two keys. goodsnum has a field and keeps its 2.5, which now counts as
    // loaded; extra has none and is dropped.
    row.applyFormData({ goodsname: 'SPADE' })
    expect([row.isModified, quantity?.loadedValue, quantity?.assigned]).toEqual([false, 2.5, false])
    expect(row.data).toEqual({ id: 0, goodsname: 'SPADE', goodsnum: 2.5 })
  })

  it('shares its definitions with the others, and keeps to itself what a page changes', () => {
    // Made once, outside the loop: the arrangement is reused only for the identical layout object,
    // and the shared definitions checked below depend on that.
    const layout = [{ field_name: 'goodsnum', field_caption: 'Pieces', is_must_input: true }]
    const rows = [1, 2].map((id) => {
      const row = new RecordRowModel(id, 1)
      row.rebuildFormFields({ definitions, layout: layout as never })
      return row
    })
    const [one, other] = rows.map(({ fields }) => fields[0])
    expect([one?.label, one?.required, rows[0]?.fields[1]?.is_visible]).toEqual([
      'Pieces',
      true,
      false,
    ])
    expect(one?.definition).toBe(other?.definition)
    one?.redefine({ field_caption: 'Boxes' })
    expect([one?.label, other?.label]).toEqual(['Boxes', 'Pieces'])
  })
})

describe('the records of a table', () => {
  it('can be put in and removed', () => {
    const table = openTable([
      { id: 7, goodsnum: 1 },
      { ID: 8, goodsnum: 2 },
    ])
    const changed = vi.fn()
    table.onRowsChange(changed)
    expect([table.isModified, numbersIn(table)]).toEqual([false, ['7 1', '8 2']])

    // The key 8 is taken, and a new record may not keep a key from 0 upwards, so it gets -1.
    const copy = table.putRowFromMap({ id: 8, goodsnum: 3 }, { isNew: true })
    expect([copy?.recordId, table.isModified]).toEqual([-1, true])
    // A negative key is kept and lowers the count, so the next record without a key gets -6, not
    // -2.
    table.putRowFromMap({ id: -5, goodsnum: 4 }, { isNew: true })
    expect(table.putRowFromMap({ goodsnum: 5 })?.recordId).toBe(-6)
    expect(numbersIn(table)).toEqual(['7 1', '8 2', '-1 3', '-5 4', '-6 5'])

    // Only 8 is remembered for deletion; -5 was never sent to be saved and leaves no trace.
    table.removeListRow(8)
    table.removeListRow(-5)
    expect([...table.removedRows.keys()]).toEqual([8])
    expect([table.getOrCreateRowModel(8), table.getOrCreateRowModel(0)]).toEqual([
      undefined,
      undefined,
    ])
    // Three records put in and two removed make five; asking for the removed 8 or for 0 creates
    // nothing and tells nobody.
    expect(changed).toHaveBeenCalledTimes(5)

    const kept = table.rows.get(7)
    table.loadRows([
      { id: 9, goodsnum: 3 },
      { id: 7, goodsnum: 1 },
    ])
    expect([table.isModified, numbersIn(table)]).toEqual([false, ['9 3', '7 1']])
    expect(table.rows.get(7)).toBe(kept)
    table.removeAllRows()
    expect([table.rows.size, table.isModified]).toEqual([0, true])
  })

  it('lose what somebody else has emptied, also where the server leaves that out', () => {
    const table = openTable([{ id: 7, goodsname: 'Rake', goodsnum: 1 }])
    table.loadRows([{ id: 7, goodsnum: 2 }])
    expect(table.rows.get(7)?.data).toEqual({ id: 7, goodsnum: 2 })
  })

  it('are told apart also where the server gives them no keys, each time they come', () => {
    // No key, null and 0 all count as none. Counting restarts with each load, so the second one
    // finds the same rows under -1, -2 and -3.
    const records = [{ goodsnum: 1 }, { ID: null, goodsnum: 2 }, { id: 0, goodsnum: 3 }]
    const table = openTable(records)
    const keys = () => [...table.rows.values()].map(({ data }) => data.id)
    expect([keys(), table.isModified]).toEqual([[-1, -2, -3], false])
    table.loadRows(records)
    expect([keys(), numbersIn(table)]).toEqual([
      [-1, -2, -3],
      ['-1 1', '-2 2', '-3 3'],
    ])
  })

  it('are told of once where many come together', () => {
    const table = openTable([{ id: 7 }])
    const changed = vi.fn(() => table.rows.size)
    table.onRowsChange(changed)
    changeRowsTogether(() => {
      for (const goodsnum of [1, 2]) table.putRowFromMap({ goodsnum }, { isNew: true })
      // The inner call joins the outer one, so even its end tells nobody yet.
      changeRowsTogether(() => table.removeListRow(7))
      expect(changed).not.toHaveBeenCalled()
    })
    expect(changed.mock.calls).toEqual([[{ lostRows: true }]])
    table.putRowFromMap({ goodsnum: 3 })
    expect(changed.mock.calls.at(-1)).toEqual([{ lostRows: false }])
    // Each result is the table's size when the listener ran: 7 has gone and two have come, then a
    // third.
    expect(changed.mock.results.map(({ value }) => value)).toEqual([2, 3])
  })

  it('have their values when the first hooks run', async () => {
    const table = openTable()
    const seen: unknown[] = []
    table.onRowCreated((row) =>
      row.addRowHook('loaded', ({ data }) => {
        // The hook is added before the row has its fields, yet runs only once they are filled. Its
        // error is caught and logged, so the row is still handed out.
        seen.push(data.goodsname)
        throw new Error('a hook that fails')
      }),
    )
    const row = table.getOrCreateRowModel(3, { goodsname: 'Rake' })
    expect(table.getOrCreateRowModel(3)).toBe(row)
    await Promise.resolve()
    expect(seen).toEqual(['Rake'])
  })
})
