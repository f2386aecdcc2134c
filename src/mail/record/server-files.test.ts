import { expect, it } from 'vitest'
import { setCurrentSession, UserSession } from '@/core/session'
import { isOnServer } from './server-files'

it.each([
  ['http://ERP.example:80/file/download/1', true],
  ['http://erp.example/file/download/1', true],
  ['http://erp.example:8080/file/download/1', false],
  ['http://erp.example.trap.example/a', false],
  ['http://', false],
])('finds out whether %s is on the server: %s', (address, isThere) => {
  setCurrentSession(new UserSession({ host: 'Erp.example', port: 80 }))
  expect(isOnServer(address)).toBe(isThere)
})
