/*
 * Sends files through the current session to a sample server, which is connected and signed in to
 * once for all tests. What arrived is checked in the server's store, not only in the answer. A
 * disturbed path keeps its answer for more than one request, so a test that needs another one
 * there sets its own.
 */
import { mkdtempSync, openAsBlob, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { parseUploadedFile, uploadFile, uploadFileBytes } from './uploads'

const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))

it('sends a file with its progress and reads what the server tells of it', async () => {
  // The values repeat every 251 bytes, a prime, so a lost or moved chunk shows: 65,536 bytes leave
  // a remainder of 25.
  const content = new Uint8Array(300_000).map((_, index) => index % 251)
  const progress: number[] = []
  const uploaded = await uploadFile(new File([content], '合同 "1".pdf'), 1400, {
    onProgress: (sent, total) => progress.push(sent / total),
  })
  expect(uploaded).toMatchObject({ name: '合同 "1".pdf', size: content.length, suffix: '.pdf' })
  expect(server.store.files.get(uploaded?.guid ?? '')?.content.equals(content)).toBe(true)
  expect(progress.length).toBeGreaterThan(1)
  expect(progress.at(-1)).toBe(1)
})

it('tells a cancel, a refusal and an empty answer apart', async () => {
  const path = '/file/upload/1'
  const file = new File(['x'], 'x.txt')
  // The cancel passes through reasonWithFile, which can still read the file and therefore hands on
  // the error as it came.
  server.disturb(path, { hang: true })
  const signal = AbortSignal.timeout(50)
  await expect(uploadFile(file, 1, { signal })).rejects.toMatchObject({ cancelled: true })
  server.disturb(path, { body: '{"err_code":1,"err_msg":"too big"}' })
  await expect(uploadFile(file, 1)).rejects.toThrow('too big')
  await expect(uploadFileBytes('x.txt', new Uint8Array(1), 1)).rejects.toThrow('too big')
  // An empty body ends the upload without a result. A null guid gives no address, and uploadFile
  // drops a result without one.
  for (const nothing of [{ status: 200 }, { body: '{"guid":null}' }]) {
    server.disturb(path, nothing)
    expect(await uploadFile(file, 1)).toBeUndefined()
  }
})

it('names a file that was changed after it had been chosen', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'picked-')), 'quote.csv')
  writeFileSync(path, 'price 10')
  const file = new File([await openAsBlob(path)], 'quote.csv')
  // The blob reads from disk only when it is sent, and refuses once the file has changed. With no
  // language loaded, the message is the bare key.
  writeFileSync(path, 'price 12.50')
  await expect(uploadFile(file, 1)).rejects.toThrow('common.file_changed')
  rmSync(dirname(path), { recursive: true })
})

it('knows a file of which the server tells only the guid', async () => {
  // Size and suffix come from the file: 3 bytes, and only what follows the last dot. The address
  // is built from kind 1 and the guid.
  server.disturb('/file/upload/1', { body: '{"guid":"g1","name":null}' })
  const uploaded = await uploadFile(new File(['abc'], '报价.v2.pdf'), 1)
  expect(uploaded).toMatchObject({ guid: 'g1', name: '报价.v2.pdf', size: 3, suffix: '.pdf' })
  expect(uploaded?.url).toBe('/file/download/1/g1')
})

it('names the type of a picture from memory', async () => {
  // The extension is matched in any case and put in lower case for the type.
  const uploaded = await uploadFileBytes('scan.PNG', new Uint8Array(1), -200, '7')
  expect(server.store.files.get(uploaded?.guid ?? '')).toMatchObject({
    kind: '-200',
    type: 'image/png',
  })
})

it('takes the picture itself for a missing thumbnail of kind 2 only', () => {
  const map = { name: 'a', guid: 'g', size: 1, suffix: '.png', url: '/a' }
  const date = new Date(2024, 2, 5, 7, 8, 9)
  const parse = (kind: number) => parseUploadedFile({ ...map, date: '2024-03-05 07:08:09' }, kind)
  expect(parse(2)).toEqual({ ...map, date, thumb_url: '/a' })
  expect(parse(501)).toEqual({ ...map, date, thumb_url: '' })
})
