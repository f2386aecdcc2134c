/*
 * Writes one deliberately awkward mail with `writeMail` and checks it twice: first the raw bytes,
 * for line length, ASCII and hidden recipients, then what the sample server's reader makes of it.
 */
import { expect, it } from 'vitest'
import { readMail } from '../../../sample-server/mail/read-mail.ts'
import { writeMail, type OutgoingMailMessage } from './write-mail'

/**
 * The line break in `replyTo` tries to start a Bcc header; only the address in brackets may
 * survive. In the subject, 岚栩🍵 takes ten bytes, so an encoded word of at most 42 holds four of
 * them.
 */
const message: OutgoingMailMessage = {
  from: { name: '沈嘉宁 "Jenny"', address: 'demo@example.com' },
  replyTo: 'Office <office@example.com>\r\nBcc: x@example.com',
  to: Array.from({ length: 200 }, (_, index) => `visitor${index}@fair.example.com`),
  cc: ['info@müller-haushalt.de'],
  bcc: ['secret@example.com'],
  subject: `${'岚栩🍵'.repeat(40)} =?utf-8?B?eA==?=`,
  html: '<p>茶</p>',
  attachments: [
    {
      name: `${'很长的文件名'.repeat(20)}".pdf`,
      content: new Blob([new Uint8Array(300_000).fill(7)]),
    },
    { name: 'a.png', content: new Blob(['picture']), contentId: 'one@two' },
    { name: 'order.eml', content: new Blob(['Subject: order']) },
  ],
}

it('writes what every server passes on and every program reads', async () => {
  const written = Buffer.from(await (await writeMail(message)).arrayBuffer())
  const lines = written.toString('latin1').split('\r\n')
  expect(Math.max(...lines.map(({ length }) => length))).toBeLessThan(300)
  expect(written.every((byte) => byte < 128)).toBe(true)
  expect(written.toString()).not.toContain('secret')
  expect(lines.filter((line) => /^bcc/i.test(line))).toEqual([])

  const read = await readMail(written)
  expect(read).toMatchObject({
    from: { name: '沈嘉宁 "Jenny"', address: 'demo@example.com' },
    replyTo: [{ address: 'office@example.com' }],
    subject: message.subject,
    cc: [{ address: 'info@xn--mller-haushalt-gsb.de' }],
  })
  expect(read.to?.map(({ address }) => address)).toEqual(message.to)
  // The picture comes first because parts with a `contentId` stand beside the body, ahead of other
  // files. 300,000 bytes exceed one piece of 57 × 4096 = 233,472, so the seam between two pieces
  // is covered, too.
  expect(read.files.map(({ name, content }) => [name, content.length])).toEqual([
    ['a.png', 7],
    [message.attachments[0]?.name, 300_000],
    ['order.eml', 14],
  ])
  // Nothing within it may be encoded, and so programs don't decode it.
  expect(written.toString()).not.toContain('message/rfc822')
})
