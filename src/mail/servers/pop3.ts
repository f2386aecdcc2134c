import { joinBytes } from '@/platform/http/connection'
import {
  MailServerError,
  openMailServer,
  plainCredentials,
  type MailConnection,
  type MailServerLogin,
  type MailServerOptions,
} from './connection'
import type { ListedMail, Mailbox } from './mailbox'

const DOT = 46
/** A carriage return or, from servers that leave it out, the line feed itself. */
const LINE_ENDS = [13, 10]

/** Opens a mailbox over POP3; the newest mail comes first: thousands of old ones must not keep it waiting. */
export function openPop3Mailbox(
  login: MailServerLogin,
  options: MailServerOptions = {},
): Promise<Mailbox> {
  return openMailServer(login, options, async (connection) => {
    const client = new Pop3Client(connection)
    await client.logIn(login)
    return {
      mails: await client.list(),
      head: ({ number }) => client.fetch(`TOP ${number} 0`),
      fetch: ({ number }) => client.fetch(`RETR ${number}`),
      quit: () => connection.quit('QUIT'),
    }
  })
}

class Pop3Client {
  constructor(private readonly connection: MailConnection) {}

  async logIn(login: MailServerLogin) {
    await this.answer()
    const abilities = await this.connection.secure(this, 'STLS')
    const methods = abilities.find((ability) => ability.startsWith('SASL '))
    if (methods?.includes(' PLAIN') && !abilities.includes('USER')) {
      await this.ask('AUTH PLAIN')
      await this.ask(plainCredentials(login))
      return
    }
    await this.ask(`USER ${login.userName}`)
    await this.ask(`PASS ${login.password}`)
  }

  async list(): Promise<ListedMail[]> {
    const uids = new Map((await this.askForLines('UIDL')).map(readNumbered))
    const sizes = (await this.askForLines('LIST')).map(readNumbered)
    const mails = sizes.map(([number, size]) => ({
      number,
      uid: uids.get(number) ?? '',
      size: Number(size),
    }))
    return mails.toSorted((a, b) => b.number - a.number)
  }

  async fetch(command: string) {
    await this.ask(command)
    return this.content()
  }

  async abilities() {
    // Old servers don't know the question.
    const lines = await this.askForLines('CAPA').catch((error: unknown) => {
      if (error instanceof MailServerError && error.kind === 'refused') return ['USER']
      throw error
    })
    return lines.map((line) => line.toUpperCase())
  }

  async ask(command: string) {
    this.connection.send(command)
    await this.answer()
  }

  private async answer() {
    const line = await this.connection.line()
    const [, status, words] = /^(\+OK|\+|-ERR) ?(.*)/i.exec(line) ?? []
    if (!status) throw new MailServerError('closed')
    if (status.startsWith('-')) throw new MailServerError('refused', words)
  }

  private async askForLines(command: string) {
    await this.ask(command)
    const text = new TextDecoder().decode(await this.content())
    return text.split(/\r?\n/).filter(Boolean)
  }

  /** Everything up to the line with nothing but a dot; other lines that begin with one got it doubled. */
  private async content() {
    const lines = []
    for (;;) {
      const line = await this.connection.lineBytes()
      if (line[0] !== DOT) lines.push(line)
      else if (LINE_ENDS.includes(line[1] ?? 0)) return joinBytes(lines)
      else lines.push(line.subarray(1))
    }
  }
}

function readNumbered(line: string): [number: number, value: string] {
  const [number, value = ''] = line.split(/\s+/)
  return [Number(number), value]
}
