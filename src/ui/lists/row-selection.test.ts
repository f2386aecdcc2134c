/*
 * Follows one selection through both ways of choosing rows: in the mode for it, and by toggling
 * alone.
 */
import { expect, test } from 'vitest'
import { RowSelectionController } from './row-selection'

test('rows are chosen one by one, all at once, and none after leaving', () => {
  const selection = new RowSelectionController(() => [1, 2, 5])
  selection.enterMultiSelectMode()
  for (const key of [5, 2, 7, 7]) selection.toggleRow(key)
  // The second 7 takes back the first.
  expect(selection.getSelectedKeys()).toEqual([5, 2])

  selection.selectAllRows()
  // A set leaves keys it already holds in their place, so only 1 is added, at the end.
  expect(selection.getSelectedKeys()).toEqual([5, 2, 1])
  expect(selection.allSelected).toBe(true)
  selection.deselectAllRows()
  expect(selection).toMatchObject({ mode: true, allSelected: false })
  expect(selection.getSelectedKeys()).toEqual([])

  selection.toggleRow(1)
  selection.exitMultiSelectMode()
  expect(selection).toMatchObject({ mode: false })
  expect(selection.isSelected(1)).toBe(false)
  expect(selection.isActive).toBe(false)

  // In the boxes of a table.
  selection.toggleRow(1)
  // A chosen row is enough to be active, even without the mode.
  expect(selection).toMatchObject({ mode: false, isActive: true })
})
