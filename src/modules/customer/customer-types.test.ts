import { readFileSync } from 'node:fs'
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { loadLocalization } from '@/core/translations'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from './index'

vi.stubGlobal('document', { documentElement: {} })

it('calls the types of customers as the language in use does, also after a change of it', async () => {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (path: string) => new Response(readFileSync(`public/${path}`)))
  await loadLocalization({ languageCode: 'en', countryCode: 'US' })
  vi.stubGlobal('fetch', fetch)
  await connectSampleServer()
  await startSignedInSession(await login('demo123', 'demo'))
  const nameOfAll = async () => (await getOrCreateModuleModel(customer)).boxes[0]?.box_name
  expect(await nameOfAll()).toBe('Customer type')
  await loadLocalization({ languageCode: 'zh', countryCode: 'CN' })
  expect(await nameOfAll()).toBe('客户类型')
})
