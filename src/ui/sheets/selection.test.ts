import { expect, test } from 'vitest'
import type { PickOption } from './index'
import { SelectionList } from './selection'

const items: PickOption[] = [
  { key: 'A', text: 'Ningbo Harbour' },
  { key: 'b', text: 'Hamburg' },
  { key: 'c', text: 'Rotterdam' },
  { key: 'd', text: 'Bremen' },
]

const chosenKeys = (list: SelectionList) => list.chosenItems.map(({ key }) => key).join('')

test('the first choice is read from keys in any case, and unknown ones are skipped', () => {
  expect(chosenKeys(new SelectionList(items, 'B;x;;a;b'))).toBe('bA')
  expect(chosenKeys(new SelectionList([], 'a'))).toBe('')
})

test('the search looks at keys and texts in any case and leaves the choice alone', () => {
  const list = new SelectionList(items, 'a')
  list.filterSelectionItems(' BUR')
  expect(list.visibleItems.map(({ text }) => text)).toEqual(['Hamburg'])
  list.filterSelectionItems('b')
  expect(list.visibleItems.map(({ key }) => key)).toEqual(['A', 'b', 'd'])
  list.filterSelectionItems('')
  expect(list.visibleItems).toHaveLength(4)
  expect(chosenKeys(list)).toBe('A')
})

test('all, none and invert work on what the search leaves', () => {
  const list = new SelectionList(items, 'c')
  list.filterSelectionItems('b')
  list.selectInvert()
  expect(chosenKeys(list)).toBe('cAbd')
  list.selectAll()
  expect(chosenKeys(list)).toBe('Abd')
  expect(list.looksAllChosen).toBe(true)
  list.filterSelectionItems('nothing')
  list.selectAll()
  expect(chosenKeys(list)).toBe('Abd')
  list.selectNone()
  expect(chosenKeys(list)).toBe('')
  expect(list.looksAllChosen).toBe(true)
})
