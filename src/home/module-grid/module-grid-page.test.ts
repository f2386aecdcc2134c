/*
 * Checks the module page against the sample server: how follow-ups are loaded, lost, restored and
 * reset, and when a module's menu offers a new record. Both tests use the one session that is
 * started here, and the second overwrites its rights.
 */
import { expect, it, vi } from 'vitest'
import { moduleIds } from '@/core/module-ids'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { findModuleEntry } from '@/bills/registry/catalogue'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { ModuleGridPage } from './module-grid-page'

// Every question is answered with yes, otherwise resetModuleGroups would stop before it removes
// anything.
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: async () => 'yes' } }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

it('follow-ups that did not come are asked for again, and "Cancel" puts them back into their group', async () => {
  // loadFollowUps swallows the failure and remembers no result, which is why the same call can
  // succeed further down.
  server.disturb('tracking/configs', { status: 502 })
  const page = new ModuleGridPage()
  await page.start()
  await page.loadFollowUps()
  const titles = () =>
    page.groups.filter(({ isTrack }) => isTrack).flatMap((group) => page.modulesOf(group))
  expect(titles()).toEqual([])

  server.disturb('tracking/configs')
  await page.loadFollowUps()
  const before = titles()
  expect(before.length).toBeGreaterThan(0)

  page.editing = true
  const group = page.groups.find(({ isTrack }) => isTrack)
  const [first] = before
  // The module goes to the unclassified group, which is not a follow-up group, so titles() loses
  // one.
  if (group && first) page.removeModuleFromGroup(group, first)
  expect(titles()).toHaveLength(before.length - 1)
  page.cancelEditing()
  expect(titles()).toEqual(before)

  // The company may have made others meanwhile.
  const result = [{ track_id: 77, track_name: 'New' }]
  server.disturb('tracking/configs', { body: JSON.stringify({ err_code: 0, result }) })
  await page.resetModuleGroups()
  // The reset doesn't wait for the follow-ups, so they may appear after it has ended.
  await vi.waitFor(() => expect(titles()).toMatchObject([{ title: 'New' }]))
  server.disturb('tracking/configs')
})

it('a module offers a new record to those who hold the right to make it', () => {
  const session = currentSession()
  const rights = { [moduleIds.inquiryTask]: 180201, [moduleIds.contactRecord]: 90011 }
  const offersNew = (id: number) => {
    const entry = findModuleEntry(id)
    const menu = entry ? new ModuleGridPage().menuOf(entry) : []
    return menu.some(({ title }) => title === 'tracking.new')
  }
  for (const [module, right] of Object.entries(rights)) {
    Object.assign(session, { rights: {} })
    expect(offersNew(Number(module))).toBe(false)
    // Rights are kept in lists by their number without the last two digits: 180201 stands under
    // 1802, 90011 under 900.
    Object.assign(session, { rights: { [Math.trunc(right / 100)]: [right] } })
    expect(offersNew(Number(module))).toBe(true)
  }
})
