/*
 * Prepares a mailbox for the measurements: it starts a mail server with mails that wait to be
 * received, and saves others straight into the store of the sample server. One of the stored mails
 * has a very long HTML body. Its subject and its last words are exported, so that a measurement
 * can find it in the list and tell when it is shown to its end.
 */
import { users } from '../../sample-server/data/users.ts'
import { startMailServer } from '../../sample-server/mail/mail-server.ts'
import type { SampleServer } from '../../sample-server/server.ts'

const address = 'demo@example.com'
export const longMail = 'Everything we have'
export const endOfLongMail = 'That is all'

/** `waiting`: on the mail server; `stored`: in the inbox, with one as long as `longest`. */
export async function fillMailbox(
  { store }: SampleServer,
  { waiting, stored, longest }: { waiting: number; stored: number; longest: number },
) {
  // The box belongs to one of the sample users, so the address must be one of theirs.
  const user = users.find(({ email }) => email === address)
  if (!user) throw new Error('nobody has that address')
  const server = await startMailServer()
  // From here on the sample server works with this mail server, whose boxes are filled below.
  store.mail.server = server
  await server.boxes.open(address, 'demo123')
  for (let number = 1; number <= waiting; number += 1) {
    const head = `From: Buyer ${number} <buyer${number}@shop.example.org>\r\nTo: ${address}\r\n`
    // The empty line ends the headers of the mail; without it the text would count as headers.
    const body = `Subject: Order ${number}\r\n\r\n${'We need more of the blue ones.\r\n'.repeat(40)}`
    await server.boxes.deliver(address, Buffer.from(head + body))
  }

  await store.mail.mailsOf(user)
  // `more` is spread last, so a caller can replace any of the defaults, as the long mail does with
  // `sort_id`.
  const save = (subject: string, more: Record<string, unknown> = {}) =>
    store.mail.save(
      user,
      {
        in_out: '0',
        subject,
        from_addr: '"Anna Li" <anna@shop.example.org>',
        to_addr: address,
        account: address,
        body_brief: 'Please find enclosed what we have talked about on the phone this morning.',
        group_id: 0,
        read: '1',
        attached: '0',
        content_type: '0',
        sort_id: 0,
        ...more,
      },
      [{ guid: 'none', name: 'Offer.pdf', size: 1000, is_atta: '1', is_image: false }],
    )
  for (let number = 1; number <= stored; number += 1) {
    // Every fourth mail is marked as having an attachment: 4 % 4 is 0, which gives '1'. Of 5000
    // mails that makes 1250.
    save(`Offer ${number}`, { attached: number % 4 ? '0' : '1' })
  }
  // Office programs write so.
  const line =
    '<p class="MsoNormal" style="margin:0cm;font-size:11.0pt;font-family:Calibri,sans-serif">' +
    '<span lang="EN-US" style="color:#1F497D">We would like to have the blue ones again.</span></p>'
  // `repeat` drops the fraction, so the lines fill at most `longest` characters. The closing words
  // come after them and are the last thing to appear.
  const content = Buffer.from(line.repeat(longest / line.length) + endOfLongMail)
  const guid = 'long-mail'
  // The body is kept as a file of its own, and the mail refers to it by the same guid.
  store.files.set(guid, { guid, kind: '200', name: guid, type: 'text/html', content })
  save(longMail, { file_guid: guid, sort_id: -1 })
}
