/*
 * Checks which conditions reach the search callback, and when. Each search is written down as one
 * string of field:text pairs, with * for all fields and an empty string for no conditions, so a
 * whole run compares as a list.
 */
import { beforeEach, expect, test } from 'vitest'
import { FieldSearch, type SearchChip } from './field-search'

const name = { id: 1, name: 'name', caption: 'Name' }
const phone = { id: 2, name: 'Phone', caption: 'Phone' }

let searches: string[] = []
const search = (chips: SearchChip[]) => {
  searches.push(chips.map(({ field, text }) => `${field?.name ?? '*'}:${text}`).join(' '))
}
beforeEach(() => (searches = []))

function type(box: FieldSearch, text: string) {
  box.text = text
  return box
}

test('conditions with a field add up until a text is searched in all fields', () => {
  const box = new FieldSearch({ search })
  type(box, '138').chooseField(phone)
  // The blank behind 139 is trimmed before the search.
  type(box, '139 ').chooseField(phone)
  expect(box.text).toBe('')
  type(box, 'Lee').submit()
  expect(box.text).toBe('Lee')
  // Choosing a field keeps only conditions that have one, so Lee drops out.
  type(box, 'Ann').chooseField(name)
  expect(searches).toEqual(['Phone:138', 'Phone:138 Phone:139', '*:Lee', 'name:Ann'])
})

test('the whole list comes back when nothing is searched for any more', () => {
  const box = new FieldSearch({ search })
  box.submit()
  expect(searches).toEqual([])
  type(box, 'Lee').submit()
  // The last search had a condition, so emptying the text searches once more with none.
  type(box, '').submit()
  type(box, '138').chooseField(phone)
  // Each removal assigns a new array, so the loop still runs over the old one.
  for (const chip of box.chips) box.remove(chip)
  expect(searches).toEqual(['*:Lee', '', 'Phone:138', ''])
})

test('a single condition is replaced, and removing it waits for the next search', () => {
  const box = new FieldSearch({ search, single: true })
  type(box, 'Lee').chooseField(name)
  type(box, '138').chooseField(phone)
  // With no text typed, this repeats the search for the condition that is left.
  box.submit()
  for (const chip of box.chips) box.remove(chip)
  expect(searches).toEqual(['name:Lee', 'Phone:138', 'Phone:138'])
  // The first submit reports the emptied conditions; after it nothing counts as searched, so the
  // second stays silent.
  box.submit()
  box.submit()
  expect(searches.slice(3)).toEqual([''])
})

// The field name matches in any case; an unknown or missing one leads to all fields.
test.each([
  ['phone', 'Phone:138'],
  ['fax', '*:138'],
  [undefined, '*:138'],
])('a page opened with the field %s searches for %s', (fieldName, expected) => {
  new FieldSearch({ search }).start('138', [name, phone], fieldName)
  expect(searches).toEqual([expected])
})

test('fields that come late leave alone what the user is typing', () => {
  const box = type(new FieldSearch({ search }), 'Lee')
  box.start('138', [name])
  // The typed text stays in the box, yet the search runs for the text the page was opened with.
  expect([box.text, searches]).toEqual(['Lee', ['*:138']])
})
