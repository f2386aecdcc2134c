import { expect, it } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { ModuleGridPage } from './module-grid-page'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

it('follow-ups that did not come are asked for again, and "Cancel" puts them back into their group', async () => {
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
  if (group && first) page.removeModuleFromGroup(group, first)
  expect(titles()).toHaveLength(before.length - 1)
  page.cancelEditing()
  expect(titles()).toEqual(before)
})
