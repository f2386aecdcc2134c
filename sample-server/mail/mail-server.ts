// The sample company's mail server: a box for each user, over POP3, IMAP and SMTP.
import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { SMTPServer } from 'smtp-server'
import { samplePassword } from '../data/users.ts'
import { ImapConversation } from './imap-server.ts'
import { lineServer } from './line-server.ts'
import { Mailboxes } from './mailboxes.ts'
import { Pop3Conversation } from './pop3-server.ts'

type MailPorts = Record<'pop3' | 'imap' | 'smtp', number>

export interface MailServer {
  host: string
  ports: MailPorts
  boxes: Mailboxes
}

/** Takes any free ports. */
export async function startMailServer({ host = '127.0.0.1' } = {}): Promise<MailServer> {
  // All three servers share these boxes, so a mail that comes in over SMTP can be read over POP3
  // and IMAP.
  const boxes = new Mailboxes()
  const smtp = smtpServer(boxes)
  const pop3 = lineServer(() => new Pop3Conversation(boxes))
  const imap = lineServer(() => new ImapConversation(boxes))
  // Port 0 lets the system choose; which one it took is known only once the server listens, so
  // portOf asks for it below.
  smtp.listen(0, host)
  const ports = {
    pop3: await listen(pop3, host),
    imap: await listen(imap, host),
    smtp: await portOf(smtp.server),
  }
  return { host, ports, boxes }
}

/** Delivers what is meant for the company; the rest of the world gets its mail somewhere else. */
function smtpServer(boxes: Mailboxes) {
  const server = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    onAuth({ username = '', password }, _, callback) {
      if (boxes.has(username) && password === samplePassword) callback(null, { user: username })
      else callback(new Error('wrong name or password'))
    },
    onRcptTo({ address }, _, callback) {
      const isOurs = address.toLowerCase().endsWith('@example.com')
      // Addresses elsewhere are accepted as well; only an unknown name at example.com is refused,
      // with 550.
      if (!isOurs || boxes.has(address.toLowerCase())) callback()
      else
        callback(
          Object.assign(new Error(`nobody here is called ${address}`), { responseCode: 550 }),
        )
    },
    async onData(stream, { envelope }, callback) {
      try {
        // The whole mail is read before any box gets it, so if reading fails, nothing is
        // delivered.
        const content = await buffer(stream)
        const addresses = envelope.rcptTo.map(({ address }) => address.toLowerCase())
        for (const address of new Set(addresses)) {
          if (boxes.has(address)) await boxes.deliver(address, content)
        }
        // The client hears of success only after the mail lies in every box it was meant for.
        callback()
      } catch (error) {
        callback(error as Error)
      }
    },
  })
  // A client may hang up at any time.
  server.on('error', () => {})
  return server
}

async function listen(server: Server, host: string) {
  server.listen(0, host)
  return portOf(server)
}

async function portOf(server: Server) {
  // The event comes only once. The SMTP server may well be listening by the time the other two
  // have their ports, and waiting for it then would never end.
  if (!server.listening) await once(server, 'listening')
  return (server.address() as AddressInfo).port
}
