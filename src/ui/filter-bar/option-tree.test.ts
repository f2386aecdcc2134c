/*
 * Checks that options survive being stored as JSON, that malformed ones are refused, and that a
 * menu stores a default only under a key.
 */
import { expect, test } from 'vitest'
import { preferences } from '@/platform/preferences'
import { OptionMenu } from './option-menu'
import { createOptionTreeNode, parseOptionTreeNode } from './option-tree'

test('a stored tree is read back as it was written', () => {
  const leaf = createOptionTreeNode({ name: 'Samples', value: 7, extra: 'x', isDefault: true })
  const tree = createOptionTreeNode({ name: null, hasChild: true, children: [leaf] })
  expect(parseOptionTreeNode(JSON.parse(JSON.stringify(tree)))).toEqual(tree)
  // A stored option may lack `children`; it is read as having an empty list.
  const { children: _children, ...childless } = leaf
  expect(parseOptionTreeNode(childless)).toEqual(leaf)
})

// An undefined flag is refused too, since the spread overwrites the valid false. The last row
// fails one level down, where "x" is read as an option itself.
test.each([
  [{ isDefault: undefined }, 'isDefault'],
  [{ isSelected: 1 }, 'isSelected'],
  [{ name: 5 }, 'name'],
  [{ children: {} }, 'children'],
  [{ children: ['x'] }, 'no map'],
])('an option with %o is refused', (change, message) => {
  const read = () => parseOptionTreeNode({ ...createOptionTreeNode({}), ...change })
  expect(read).toThrow(TypeError)
  expect(read).toThrow(message)
})

const createOptions = () =>
  ['All', 'Today'].map((name) => createOptionTreeNode({ name, isDefault: name === 'All' }))

// The first choice only selects, so "All" remains the default. After `toggleCustomising` the same
// choice also moves the default, and `choose` switches customising off again. Both menus mark it,
// but only the one with a key writes to the preferences.
test('choosing a default replaces and stores it; without a key nothing is stored', async () => {
  const menus = [new OptionMenu(createOptions(), 'list.range'), new OptionMenu(createOptions())]
  for (const each of menus) {
    const today = each.options[1] ?? createOptionTreeNode({})
    await each.choose(today)
    expect(each.options.map(({ isDefault }) => isDefault)).toEqual([true, false])
    each.toggleCustomising()
    await each.choose(today)
    expect(each.options.map(({ isDefault }) => isDefault)).toEqual([false, true])
    expect([each.selected?.name, each.customising]).toEqual(['Today', false])
  }
  expect(await preferences.keys()).toEqual(['list.range'])
  expect(JSON.parse((await preferences.get('list.range')) ?? '')).toMatchObject({ name: 'Today' })
})
