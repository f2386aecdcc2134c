/*
 * Checks that the SMTP server still greets a new client after another one has reset its connection
 * in the middle of a mail.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { expect, it } from 'vitest'
import { startMailServer } from './mail-server.ts'

it('outlives a client that breaks off while it sends a mail', async () => {
  const { ports } = await startMailServer()
  const login = `\0demo@example.com\0demo123`
  const socket = connect(ports.smtp, '127.0.0.1')
  const lines = [
    'EHLO me',
    `AUTH PLAIN ${btoa(login)}`,
    'MAIL FROM:<demo@example.com>',
    'RCPT TO:<boss@example.com>',
    'DATA',
    'Subject: half',
  ]
  // Each line waits for the answer to the one before, and the first for the greeting.
  for (const line of lines) {
    await once(socket, 'data')
    socket.write(`${line}\r\n`)
  }
  socket.resetAndDestroy()

  const next = connect(ports.smtp, '127.0.0.1')
  const [greeting] = await once(next, 'data')
  expect(`${greeting}`).toMatch(/^220/)
  next.destroy()
})
