/*
 * Puts the file store through the same cases twice, once with the runtime posing as a web page and
 * once as Android. Only the runtime's answer and fetch are replaced for a whole run, so both write
 * through the same Filesystem plugin, and the phone's way of writing in pieces and reading by
 * fetch runs without a phone. Each test loads the store afresh, and what it leaves in "storage"
 * and "documents" is removed afterwards.
 */
import { Filesystem, type Directory } from '@capacitor/filesystem'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { pause } from '@/core/pause'

/** As the phone's own side does for the page. */
async function serveFile(address: string) {
  const [, directory = '', path = ''] = /^file:\/\/\/(\w+)\/(.*)/.exec(address) ?? []
  const { data } = await Filesystem.readFile({ directory: directory as Directory, path })
  return new Response(Buffer.from(String(data), 'base64'))
}

describe.each([
  { where: 'in the page', isNative: false },
  { where: 'on a phone', isNative: true },
])('files $where', ({ isNative }) => {
  let files: typeof import('./files').files
  let StorageFullError: typeof import('./files').StorageFullError

  beforeEach(async () => {
    // The store picks its directories while it loads, so the old module must go and the mock must
    // stand before the import. The error class comes from the same import, since each load makes a
    // new one that toThrow would tell apart.
    vi.resetModules()
    vi.doMock('./runtime', () => ({ isNative, platformName: isNative ? 'android' : 'web' }))
    vi.stubGlobal('fetch', serveFile)
    ;({ files, StorageFullError } = await import('./files'))
  })

  afterEach(async () => {
    vi.unstubAllGlobals()
    for (const folder of ['storage', 'documents'] as const) {
      for (const { name } of await files.list(folder, '')) await files.remove(folder, name)
    }
  })

  it('keeps big content as it was written, over what was there before', async () => {
    // This is more than one piece of 1,048,576 bytes, so the phone's branch has to append the
    // remaining 51,424. The pattern repeats every 251 bytes, which does not divide a piece, so a
    // piece written twice or in the wrong place shows.
    const bytes = Buffer.from(new Uint8Array(1_100_000).map((_, index) => index % 251))
    await files.write('storage', 'download/1/a.bin', 'old')
    await files.write('storage', 'download/1/a.bin', new Blob([bytes]))
    const read = await files.read('storage', 'download/1/a.bin')
    expect(bytes.equals(new Uint8Array(await read.arrayBuffer()))).toBe(true)
    expect(await files.list('storage', 'download/1')).toMatchObject([
      { name: 'a.bin', kind: 'file', size: bytes.length },
    ])
  })

  it('leaves nothing of what a full device did not take', async () => {
    const full = new Error(
      "'writeFile' failed with: write failed: ENOSPC (No space left on device)",
    )
    // On the phone the append fails after the first piece is already in the ".part" file, so the
    // empty list below proves that this file was deleted.
    vi.spyOn(Filesystem, isNative ? 'appendFile' : 'writeFile').mockRejectedValueOnce(full)
    const content = new Blob([new Uint8Array(1_100_000)])
    await expect(files.write('documents', 'a/b.bin', content)).rejects.toThrow(
      isNative ? StorageFullError : full,
    )
    expect(await files.list('documents', 'a')).toEqual([])
  })

  it.skipIf(isNative)(
    'fails where the browser takes a file and then has no room for it',
    async () => {
      await files.write('documents', 'a.txt', 'old')
      // "old" and "new" are both three bytes long, so for write only the modification time shows
      // that nothing was stored. The pause keeps the old file's time before the start of the next
      // write.
      await pause(2)
      for (const write of [files.write, files.append]) {
        vi.spyOn(Filesystem, 'writeFile').mockResolvedValueOnce({ uri: '' })
        await expect(write('documents', 'a.txt', 'new')).rejects.toThrow(StorageFullError)
      }
      expect(await (await files.read('documents', 'a.txt')).text()).toBe('old')
    },
  )

  it('appends in the order of the calls', async () => {
    const lines = Array.from({ length: 20 }, (_, index) => `line ${index}\n`)
    // None of the 20 calls waits for another. In the browser an append reads the whole file and
    // writes it anew, so without the store's queue lines would get lost.
    await Promise.all(lines.map((line) => files.append('documents', 'log/x', line)))
    expect(await (await files.read('documents', 'log/x')).text()).toBe(lines.join(''))
  })

  it('removes folders with their content and nothing beside them', async () => {
    // "cached" starts with the same letters as "cache", so a removal that went by the beginning of
    // the path would take it too.
    await files.write('storage', 'cache/mail/1', 'a')
    await files.write('storage', 'cached', 'b')
    await files.remove('storage', 'cache')
    await files.remove('storage', 'not there')
    expect((await files.list('storage', '')).map(({ name }) => name)).toEqual(['cached'])
    expect(await files.list('storage', 'cache')).toEqual([])
    expect(await files.exists('storage', 'cache/mail/1')).toBe(false)
  })

  // The last row has 120 characters of three bytes plus ".pdf", 364 bytes against the 240 allowed.
  // The first 30 and the last 30 characters stay, and as ".pdf" takes four of these, 56 of the
  // long ones are left.
  it.each([
    ['download/../../secret', 'download/_/_/secret'],
    ['/download//./a.txt', 'download/_/a.txt'],
    ['download/1/..\\..\\a:b?.txt', 'download/1/.._.._a_b_.txt'],
    ['download/报价单 v1.2.xlsx', 'download/报价单 v1.2.xlsx'],
    [`download/${'长'.repeat(120)}.pdf`, `download/${'长'.repeat(56)}.pdf`],
  ])('keeps %s inside its folder', async (path, kept) => {
    await files.write('storage', path, 'x')
    expect(await files.exists('storage', path)).toBe(true)
    expect((await files.systemPath('storage', path)).endsWith(`/${kept}`)).toBe(true)
  })
})
