import { expect, test } from 'vitest'
import { RowSelectionController } from './row-selection'

test('rows are chosen one by one, all at once, and none after leaving', () => {
  const selection = new RowSelectionController()
  selection.enterMultiSelectMode()
  selection.toggleRow(5)
  selection.toggleRow(2)
  selection.toggleRow(7)
  selection.toggleRow(7)
  expect(selection.getSelectedRowIndexes()).toEqual([5, 2])

  selection.selectAllRows(4)
  selection.selectAllRows(4)
  expect(selection.getSelectedRowIndexes()).toEqual([5, 2, 0, 1, 3])
  selection.deselectAllRows()
  expect(selection).toMatchObject({ mode: true })
  expect(selection.getSelectedRowIndexes()).toEqual([])

  selection.toggleRow(1)
  selection.exitMultiSelectMode()
  expect(selection).toMatchObject({ mode: false })
  expect(selection.isSelected(1)).toBe(false)
})
