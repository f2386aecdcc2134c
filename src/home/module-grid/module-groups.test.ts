/*
 * Checks how saved groups are read, completed with missing modules, joined by the server's
 * follow-ups and written again. The cases build the file's text by hand, mostly through saved(),
 * which imitates one group as it is stored.
 */
import { expect, it } from 'vitest'
import { workspaceModuleTable } from '@/bills/registry/catalogue'
import { placeFollowUps, readGroups, writeGroups } from './module-groups'

const saved = (title: string, ids: number[], more = {}) => ({
  title,
  children: ids.map((moduleId) => ({ moduleId, isShow: true })),
  isAllowDelete: true,
  isTrack: false,
  ...more,
})

it('keeps the order of the user and adds only what no group has', () => {
  const groups = readGroups(
    JSON.stringify([
      saved('资金款项', [3209, 3201, 3207]),
      saved('Mine', [1700, 3202]),
      saved('t.home.unclassified', [3208], { isAllowDelete: false }),
    ]),
  )
  // The Chinese title is turned into its key, and 4500, which no saved group has, comes after the
  // user's own order.
  expect(groups[0]).toMatchObject({
    title: 't.home.funding',
    modules: [3209, 3201, 3207, 4500],
  })
  expect(groups[1]?.modules).toEqual([1700, 3202])
  const all = groups.flatMap(({ modules }) => modules)
  expect(new Set(all).size).toBe(all.length)
  // Together with the check for duplicates this means that each module of the table is in exactly
  // one group.
  expect(all).toHaveLength(workspaceModuleTable.length)
  expect(readGroups(writeGroups(groups))).toEqual(groups)
})

it('finds what was taken out of its group among those without one', () => {
  // With isShow false the module doesn't count as part of the group that lists it.
  const child = { moduleId: 1700, isShow: false }
  const groups = readGroups(JSON.stringify([{ ...saved('Mine', [1600]), children: [child] }]))
  expect(groups[0]?.modules).toEqual([])
  expect(groups.at(-1)?.modules).toContain(1700)
})

it('begins anew when the file is broken', () => {
  expect(readGroups('{').map(({ title }) => title)).toEqual([
    'CRM',
    't.home.export_business',
    't.home.funding',
    't.module.warehouse_management',
    't.home.unclassified',
  ])
})

it("shows the server's follow-ups in a group of their own", () => {
  const groups = readGroups('')
  placeFollowUps(groups, [390_002, 390_001])
  // The second list replaces the first: 390_001 goes, and the new order holds.
  placeFollowUps(groups, [390_003, 390_002])
  expect(groups.map(({ isTrack }) => isTrack)).toEqual([false, false, false, false, true, false])
  expect(groups[4]?.modules).toEqual([390_003, 390_002])
  expect(writeGroups(groups)).not.toContain('39000')

  // A group without the isTrack mark is still recognised by this title, so no second one is made
  // beside it.
  const old = readGroups(JSON.stringify([saved('跟单管理', [390_001], { isTrack: undefined })]))
  placeFollowUps(old, [390_002])
  expect(old.filter(({ isTrack }) => isTrack)).toMatchObject([{ modules: [390_002] }])
  expect(old).toHaveLength(2)
})
