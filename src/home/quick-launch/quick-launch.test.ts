/*
 * Checks which quick-launch entries a user sees and how his choice is stored. Signing in replaces
 * the session, and with it both the rights and the preference key. The tests write real preference
 * keys and remove them at the end, so that the next test begins without a choice.
 */
import { beforeEach, expect, it } from 'vitest'
import { currentSession, setCurrentSession, UserSession } from '@/core/session'
import { preferences } from '@/platform/preferences'
import {
  listShownQuickLaunchModules,
  quickLaunchEntries,
  saveQuickLaunchSetting,
} from './quick-launch'
import { QuickLaunchSettingsPage } from './quick-launch-settings-page'

function signIn(userName: string, modules: number[]) {
  const session = new UserSession(undefined)
  setCurrentSession(Object.assign(session, { guid: 'company', userName, modules }))
}

const shown = async () => (await listShownQuickLaunchModules()).map(({ icon }) => icon)
const find = (icon: string) => quickLaunchEntries.filter((entry) => entry.icon === icon)

beforeEach(() => signIn('anna', [100, 200, 501, 1600, 701, 3001]))

it('begins with the first modules that the user may use', async () => {
  expect(await shown()).toEqual(['customer', 'mail', 'product', 'approval', 'quotation'])
  signIn('ben', [100, 501, 1600, 701])
  expect(await shown()).toEqual(['customer', 'product', 'approval', 'quotation', 'file'])
})

it('keeps the choice of each user, without the modules that he has lost', async () => {
  await saveQuickLaunchSetting([...find('shipment'), ...find('message'), ...find('customer')])
  const key = 'company|anna|quick_launch_setting'
  // Whole-number keys are written in ascending order, so the customer (100 * 1000 + 1) comes first
  // although its position is 2.
  expect(await preferences.get(key)).toBe('{"100001":2,"900002":1,"3001001":0}')
  // The chat was saved as well, but its permission isn't among Anna's modules.
  expect(await shown()).toEqual(['shipment', 'customer'])
  signIn('ben', [100, 200])
  expect(await shown()).toHaveLength(4)

  signIn('anna', [100])
  expect(await shown()).toEqual(['customer'])
  await saveQuickLaunchSetting([])
  // An empty choice removes the key, which brings the defaults back.
  expect(await preferences.get(key)).toBeUndefined()
  await preferences.set(key, 'no JSON')
  expect(await shown()).toContain('agenda')
  await preferences.remove(key)
})

it('takes no more than five, and offers again what was taken out', async () => {
  const page = new QuickLaunchSettingsPage()
  await page.start()
  const [first, second] = page.items
  const [file] = find('file')
  if (!first || !second || !file) throw new Error('too few modules')
  page.add(file)
  // Five entries already stand there, so the file is refused and nothing counts as changed.
  expect([page.items.length, page.hasChanges]).toEqual([5, false])
  page.remove(first)
  expect(page.optional[0]?.id).toBe(first.id)
  page.add(file)
  // The file was added at the end and now takes the place before the mail.
  page.move(file, second)
  await page.save()
  expect(page.hasChanges).toBe(false)
  expect((await shown()).slice(0, 2)).toEqual(['file', 'mail'])
  await preferences.remove(currentSession().preferenceKey('quick_launch_setting'))
})
