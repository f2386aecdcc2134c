/*
 * Checks the way from joined keys and a search text to a selection. The helpers hand back the very
 * objects of the list, which lets the selection compare items by identity, and results are read as
 * their keys in a row.
 */
import { describe, expect, test } from 'vitest'
import type { PickOption } from './index'
import { filterSelectionItems, findItemsByKeys } from './pick-options'
import { Selection } from './selection'

const items: PickOption[] = [
  { key: 'A', text: 'Ningbo Harbour' },
  { key: 'b', text: 'Hamburg' },
  { key: 'c', text: 'Rotterdam' },
  { key: 'd', text: 'Bremen' },
]

const keysOf = (found: readonly PickOption[]) => found.map(({ key }) => key).join('')

test('the first choice is read from keys in any case, and unknown ones are skipped', () => {
  // The unknown x and the empty part yield nothing, while b comes twice because duplicates are
  // kept here.
  expect(keysOf(findItemsByKeys(items, 'B;x;;a;b'))).toBe('bAb')
  expect(keysOf(findItemsByKeys([], 'a'))).toBe('')
})

test('the search looks at keys and texts in any case', () => {
  expect(keysOf(filterSelectionItems(items, ' BUR'))).toBe('b')
  // Ningbo, Hamburg and Bremen hold a b in their text; Rotterdam has none.
  expect(keysOf(filterSelectionItems(items, 'b'))).toBe('Abd')
  expect(keysOf(filterSelectionItems(items, ''))).toBe('Abcd')
})

describe('all, none and invert', () => {
  const choose = (keys: string) => new Selection((item) => [item], findItemsByKeys(items, keys))
  const shown = filterSelectionItems(items, 'b')

  // Each row starts with c and b, the second b being ignored, and c is hidden by the search.
  // Invert adds A, removes b and adds d, which gives cAd.
  test.each<[string, (selection: Selection<PickOption>) => void, string]>([
    ['all', (selection) => selection.selectAll(shown), 'cbAd'],
    ['none', (selection) => selection.selectNone(shown), 'c'],
    ['invert', (selection) => selection.selectInvert(shown), 'cAd'],
  ])('%s leaves alone what the search hides', (_, change, keys) => {
    const selection = choose('c;b;b')
    change(selection)
    expect(keysOf(selection.chosenItems)).toBe(keys)
  })

  test('all are chosen only when each of them is', () => {
    expect(choose('a;b;c').areAllChosen(shown)).toBe(false)
    expect(choose('a;b;d').areAllChosen(shown)).toBe(true)
    // An empty list counts as not all chosen, though every alone would say true.
    expect(choose('').areAllChosen([])).toBe(false)
  })
})
