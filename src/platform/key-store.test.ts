/*
 * Runs the same checks on both kinds of key, the browser's and the phone's, with a map in place of
 * the phone's secure storage. `startApp` loads the module afresh, which drops its cached key as a
 * restart of the app would, while `phoneStore` lives on beside it. Setting that map to undefined
 * plays a key store that refuses to read.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'

/** What the phone's own key store holds; undefined when it refuses to answer. */
let phoneStore: Map<string, unknown> | undefined

vi.mock('@aparajita/capacitor-secure-storage', () => ({
  KeychainAccess: {},
  SecureStorage: {
    async get(key: string) {
      if (!phoneStore) throw new Error('The key was invalidated')
      return phoneStore.get(key) ?? null
    },
    async set(key: string, value: unknown) {
      phoneStore ??= new Map()
      phoneStore.set(key, value)
    },
  },
}))

describe.each([
  { where: 'in the page', isNative: false },
  { where: 'on a phone', isNative: true },
])('texts protected $where', ({ isNative }) => {
  const startApp = async () => {
    vi.resetModules()
    vi.doMock('./runtime', () => ({ isNative }))
    return import('./key-store')
  }

  beforeEach(() => {
    phoneStore = new Map()
  })

  it('come back as they were, each time written in another way', async () => {
    const { protectText, revealText } = await startApp()
    const texts = await Promise.all([protectText('令牌 token'), protectText('令牌 token')])
    expect(texts[0]).not.toBe(texts[1])
    expect(await Promise.all(texts.map(revealText))).toEqual(['令牌 token', '令牌 token'])
  })

  it('answer nothing when they were changed or never protected', async () => {
    const { protectText, revealText } = await startApp()
    const text = await protectText('token')
    // The first character belongs to the IV, so decryption fails its check. Picking between two
    // letters makes sure that the text really changes.
    const changed = (text.startsWith('A') ? 'B' : 'A') + text.slice(1)
    expect(await Promise.all([changed, 'token', ''].map(revealText))).toEqual([
      undefined,
      undefined,
      undefined,
    ])
  })

  if (!isNative) return
  it('outlive the app, but not the key', async () => {
    const text = await (await startApp()).protectText('token')
    expect(await (await startApp()).revealText(text)).toBe('token')
    phoneStore = undefined
    const { protectText, revealText } = await startApp()
    expect(await revealText(text)).toBeUndefined()
    // The refused read left a new key behind through `set`, and this round trip uses it; the old
    // text stays unreadable.
    expect(await revealText(await protectText('new'))).toBe('new')
  })
})
