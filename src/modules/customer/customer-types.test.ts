/*
 * Checks that box names follow the language in use. The module's own first box is read anew from
 * the model after each change of language, while a menu that is already built must translate its
 * server name when the name is read.
 */
import { readFileSync } from 'node:fs'
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { loadLocalization, setServerTranslationPacks } from '@/core/translations'
import { BoxMenu } from '@/bills/list/box-menu'
import { parseListBox } from '@/bills/model/list-boxes'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from './index'

vi.stubGlobal('document', { documentElement: {} })

it('calls boxes as the language in use does, also after a change of it, or once its captions come', async () => {
  const { fetch } = globalThis
  // Serves only the first language files, from the public folder; the former fetch is put back
  // before the sample server is connected.
  vi.stubGlobal('fetch', async (path: string) => new Response(readFileSync(`public/${path}`)))
  await loadLocalization({ languageCode: 'en', countryCode: 'US' })
  vi.stubGlobal('fetch', fetch)
  await connectSampleServer()
  await startSignedInSession(await login('demo123', 'demo'))
  const nameOfAll = async () => (await getOrCreateModuleModel(customer)).boxes[0]?.box_name
  expect(await nameOfAll()).toBe('Customer type')
  const menu = new BoxMenu([parseListBox({ box_name: '大客户' })], { preferenceKey: '' })
  expect(menu.selected?.name).toBe('大客户')
  // The menu is not built again after this, so a name translated once in its constructor would
  // still be the Chinese one.
  setServerTranslationPacks([{ zh: '大客户', en: 'Key accounts' }])
  expect(menu.selected?.name).toBe('Key accounts')
  await loadLocalization({ languageCode: 'zh', countryCode: 'CN' })
  expect(await nameOfAll()).toBe('客户类型')
})
