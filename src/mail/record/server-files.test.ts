/*
 * Checks which addresses count as the server's own, and which answers are accepted as an attached
 * file when a small local HTTP server redirects the request.
 */
import { createServer } from 'node:http'
import { expect, it } from 'vitest'
import { setCurrentSession, UserSession } from '@/core/session'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { fetchAttachedFile, isOnServer } from './server-files'
import { parseMailAttachment } from './mail-attachment'

it.each([
  ['http://ERP.example:80/file/download/1', true],
  ['http://erp.example/file/download/1', true],
  ['http://erp.example:8080/file/download/1', false],
  ['http://erp.example.trap.example/a', false],
  ['http://', false],
])('finds out whether %s is on the server: %s', (address, isThere) => {
  // Capitals and the usual port 80 make no difference, but port 8080 does. A longer host that
  // merely begins alike doesn't match, since the compared start ends with the slash after the
  // host.
  setCurrentSession(new UserSession({ host: 'Erp.example', port: 80 }))
  expect(isOnServer(address)).toBe(isThere)
})

it('goes after an attachment that lies in another store, but takes no login page for it', async () => {
  const store = createServer((request, response) => {
    // "/1" leads on to the file, any other address to the HTML page, which answers "moved" with
    // status 200.
    if (request.url === '/store') return response.end('a,b')
    if (request.url === '/login') response.setHeader('content-type', 'text/html')
    else response.writeHead(302, { location: request.url === '/1' ? '/store' : '/login' })
    return response.end('moved')
  })
  const host = `http://127.0.0.1:${await listenForTest(store)}`
  const fetchFrom = (url: string, name = 'a.csv') =>
    fetchAttachedFile(parseMailAttachment({ name, url, size: 9 }))
  expect(await (await fetchFrom(`${host}/1`)).text()).toBe('a,b')
  await expect(fetchFrom(`${host}/2`)).rejects.toThrow('a.csv')
  // A page that was attached is none, whatever size the server tells.
  expect(await (await fetchFrom(`${host}/2`, 'offer.html')).text()).toBe('moved')
})
