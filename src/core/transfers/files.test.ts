/*
 * Runs the transfers end to end: requests go to a sample server and to small HTTP servers started
 * here, and files go through the platform's storage. The tests share one signed-in session and one
 * stored file. What `disturb` sets for an address holds until the next call for it, so tests that
 * change the shared address set it back at their end. The last test replaces the session, so
 * whatever needs the sample server has to come before it.
 */
import { createServer } from 'node:http'
import { beforeEach, expect, it, vi } from 'vitest'
import { RequestError } from '@/core/requests'
import { login, setCurrentSession, UserSession } from '@/core/session'
import { files } from '@/platform/files'
import { compressPicture } from '@/platform/pictures'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { compressImageForUpload, loadFieldImageBytes } from './pictures'
import { downloadServerFile, findDownloadedFile, stagePickedFile } from './downloads'

// Node has no canvas.
vi.mock('@/platform/pictures', () => ({ compressPicture: vi.fn() }))

/**
 * `login` turns to the default server, so the sample server has to be connected first.
 */
const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))
const address = '/file/download/1/guid-1'
const path = 'download/guid-1/合同.pdf'

const content = Buffer.from('content'.repeat(100_000))
server.store.files.set('guid-1', { guid: 'guid-1', kind: '1', name: 'a', type: '', content })

beforeEach(() => files.remove('storage', 'download'))

const find = (time: number) => findDownloadedFile('a/b.txt', { changedAt: new Date(time) })
const textOf = async (path: string) => (await files.read('storage', path)).text()

it('downloads a file of the server without telling the token', async () => {
  const progress: number[] = []
  const onProgress = (received: number, total: number) => progress.push(received / total)
  expect(await downloadServerFile(address, path, { onProgress })).toBe(true)
  expect(await textOf(path)).toBe('content'.repeat(100_000))
  expect(progress.at(-1)).toBe(1)
  expect(server.requests.at(-1)?.headers).not.toHaveProperty('token')
  expect(await findDownloadedFile('guid-1/合同.pdf')).toBe(path)
})

it('goes after a file that has moved, but not for ever', async () => {
  const moved = createServer((request, response) => {
    const location = request.url === '/lost' ? '/lost' : `http://127.0.0.1:${server.port}${address}`
    response.writeHead(302, { location }).end('moved')
  })
  const host = `http://127.0.0.1:${await listenForTest(moved)}`
  expect(await downloadServerFile(`${host}/a`, path)).toBe(true)
  expect(await textOf(path)).toBe('content'.repeat(100_000))
  // Five moves are followed; the sixth answer is returned as it is, and a 302 is not a 200, hence
  // `false` instead of an endless loop.
  expect(await downloadServerFile(`${host}/lost`, path)).toBe(false)
})

it('leaves what was there when a download fails', async () => {
  await files.write('storage', path, 'old')
  expect(await downloadServerFile('/file/download/1/none', path)).toBe(false)
  server.disturb(address, { hang: true })
  // The abort comes before any answer, so `files.write` is never reached and the old content
  // stays.
  const signal = AbortSignal.timeout(50)
  await expect(downloadServerFile(address, path, { signal })).rejects.toThrow(RequestError)
  server.disturb(address)
  expect(await textOf(path)).toBe('old')
})

it("takes no network's login page for a file", async () => {
  const size = content.length
  const network = createServer((_, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end('<p>sign in</p>'),
  )
  const page = `http://127.0.0.1:${await listenForTest(network)}/a`
  expect(await downloadServerFile(page, path, { size })).toBe(false)
  expect(await downloadServerFile(page, path)).toBe(false)
  expect(await files.exists('storage', path)).toBe(false)
  // The page has exactly 14 bytes, and an exact size settles it before the type is looked at.
  expect(await downloadServerFile(page, path, { size: 14 })).toBe(true)
  // The size may be that of the file as it was sent, encoded.
  expect(await downloadServerFile(page, 'download/offer.html', { size: 20 })).toBe(true)
  // 700,000 bytes arrive where 700,001 were told, far above the 0.66 share that a PDF needs. The
  // copy is then found by its real size only.
  expect(await downloadServerFile(address, path, { size: size + 1 })).toBe(true)
  expect(await findDownloadedFile('guid-1/合同.pdf', { size })).toBe(path)
  expect(await findDownloadedFile('guid-1/合同.pdf', { size: size + 1 })).toBeUndefined()
})

it('takes no answer that broke off for the file, nor a smaller file for such an answer', async () => {
  server.disturb(address, { body: 'x'.repeat(200) })
  const options = { size: 608 }
  // 200 bytes are too few for a PDF of 608 (608 × 0.66 ≈ 401), but enough for a text (608 × 0.3 ≈
  // 182) and for a PDF of 274 (about 181).
  expect(await downloadServerFile(address, path, options)).toBe(false)
  expect(await downloadServerFile(address, 'download/prices.csv', options)).toBe(true)
  expect(await downloadServerFile(address, path, { size: 274 })).toBe(true)
  server.disturb(address)
})

it('takes no refusal for a file or a picture', async () => {
  const body = '{"err_code":5,"err_msg":"no right"}'
  server.disturb(address, { body })
  // Without a size the content is searched for a refusal; an exact size, as below, skips that
  // search.
  expect(await downloadServerFile(address, path)).toBe(false)
  expect(await files.exists('storage', path)).toBe(false)
  // Somebody may have stored such an answer himself.
  expect(await downloadServerFile(address, path, { size: body.length })).toBe(true)
  server.disturb(address)
  server.disturb('/file/field-image', { body })
  expect(await loadFieldImageBytes('key')).toBeUndefined()
})

it('finds a copy as long as the file did not change after it', async () => {
  await files.write('storage', 'download/a/b.txt', 'x')
  const modified = (await files.find('storage', 'download/a/b.txt'))?.modified.getTime() ?? 0
  // An equal time still counts as unchanged; only an older copy is passed over.
  expect(await find(modified)).toBe('download/a/b.txt')
  expect(await find(modified + 1000)).toBeUndefined()
  expect(await findDownloadedFile('a')).toBeUndefined()
})

it('keeps picked files of the same name apart, also where old ones cannot be removed', async () => {
  // Set after `beforeEach` has used `remove`, so the one rejection meets the removal of old picks.
  // The module keeps that promise for both calls, so no earlier test may stage a file.
  vi.spyOn(files, 'remove').mockRejectedValueOnce(new Error('in use'))
  const paths = await Promise.all(
    ['1', '2'].map((text) => stagePickedFile(new File([text], 'a.txt'))),
  )
  const texts = paths.map(async (path) => (await files.read('temporary', path)).text())
  expect(await Promise.all(texts)).toEqual(['1', '2'])
})

// The sizes lie around the limits: 2 MB is already compressed, one byte less is not, and exactly
// 10 MB still gets 80.
it.each([
  ['photo.jpg', 2 * 1024 ** 2 - 1, undefined],
  ['PHOTO.PNG', 2 * 1024 ** 2, 100],
  ['photo.jpeg', 2 * 1024 ** 2 + 1, 95],
  ['photo.bmp', 10 * 1024 ** 2, 80],
  ['photo.bmp', 10 * 1024 ** 2 + 1, 75],
  ['film.gif', 5 * 1024 ** 2, undefined],
])('compresses %s of %i bytes to the quality %s', async (name, size, quality) => {
  // The mock returns the quality as the picture's content, so the result tells which one was asked
  // for.
  vi.mocked(compressPicture).mockImplementation(
    async (_, options) => new Blob([`${options.quality}`]),
  )
  const picked = new File([new Uint8Array(size)], name)
  const compressed = await compressImageForUpload(picked)
  if (quality === undefined) return expect(compressed).toBe(picked)
  expect([compressed.name, await compressed.text()]).toEqual([name, `${quality}`])
})

it('sends a photo that the device cannot compress as it is', async () => {
  vi.mocked(compressPicture).mockRejectedValue(new Error('out of memory'))
  const photo = new File([new Uint8Array(5 * 1024 ** 2)], 'photo.jpg')
  expect(await compressImageForUpload(photo)).toBe(photo)
})

it('tells a missing picture from a server that cannot be reached', async () => {
  server.disturb('/file/field-image', { body: 'picture' })
  expect(new TextDecoder().decode(await loadFieldImageBytes('key'))).toBe('picture')
  server.disturb('/file/field-image', { status: 404 })
  expect(await loadFieldImageBytes('key')).toBeUndefined()
  expect(await loadFieldImageBytes('')).toBeUndefined()
  // No server is expected at port 1, so the request gets no answer, which throws instead of giving
  // `undefined`.
  setCurrentSession(new UserSession({ host: '127.0.0.1', port: 1 }))
  await expect(loadFieldImageBytes('key')).rejects.toThrow()
})
