import { joinBytes } from '@/platform/http/connection'
import {
  greet,
  MailConnection,
  MailServerError,
  plainCredentials,
  type MailServerLogin,
  type MailServerOptions,
} from './connection'
import type { ListedMail, Mailbox } from './mailbox'

const DOT = 46
/** A carriage return or, from servers that leave it out, the line feed itself. */
const LINE_ENDS = [13, 10]

/** Opens a mailbox over POP3; the oldest mail comes first. */
export async function openPop3Mailbox(
  login: MailServerLogin,
  options: MailServerOptions = {},
): Promise<Mailbox> {
  const connection = await MailConnection.open(login, options)
  return greet(connection, async () => {
    const client = new Pop3Client(connection)
    await client.answer()
    await client.logIn(login)
    return new Pop3Mailbox(client, await client.list())
  })
}

class Pop3Mailbox implements Mailbox {
  constructor(
    private readonly client: Pop3Client,
    readonly mails: readonly ListedMail[],
  ) {}

  fetch({ number }: ListedMail) {
    return this.client.fetch(number)
  }

  quit() {
    return this.client.quit()
  }
}

class Pop3Client {
  constructor(private readonly connection: MailConnection) {}

  async logIn(login: MailServerLogin) {
    let abilities = await this.abilities()
    if (!login.tls && abilities.includes('STLS')) {
      await this.ask('STLS')
      await this.connection.startTls()
      abilities = await this.abilities()
    }
    const methods = abilities.find((ability) => ability.startsWith('SASL '))
    if (methods?.includes(' PLAIN') && !abilities.includes('USER')) {
      await this.connection.send('AUTH PLAIN')
      if (!(await this.connection.line()).startsWith('+')) throw new MailServerError('refused')
      await this.ask(plainCredentials(login))
      return
    }
    await this.ask(`USER ${login.userName}`)
    await this.ask(`PASS ${login.password}`)
  }

  async list(): Promise<ListedMail[]> {
    const uids = new Map((await this.askForLines('UIDL')).map(readNumbered))
    const sizes = (await this.askForLines('LIST')).map(readNumbered)
    return sizes.map(([number, size]) => ({
      number,
      uid: uids.get(number) ?? '',
      size: Number(size),
    }))
  }

  async fetch(number: number) {
    await this.ask(`RETR ${number}`)
    return this.content()
  }

  async quit() {
    await this.ask('QUIT').catch(() => {})
    this.connection.close()
  }

  /** Reads what the server says to the last command, without its "+OK". */
  async answer() {
    const line = await this.connection.line()
    const [, status, words] = /^(\+OK|-ERR) ?(.*)/i.exec(line) ?? []
    if (!status) throw new MailServerError('closed')
    if (status.startsWith('-')) throw new MailServerError('refused', words)
    return words
  }

  private async abilities() {
    // Old servers don't know the question.
    const lines = await this.askForLines('CAPA').catch((error: unknown) => {
      if (error instanceof MailServerError && error.kind === 'refused') return ['USER']
      throw error
    })
    return lines.map((line) => line.toUpperCase())
  }

  private async ask(command: string) {
    await this.connection.send(command)
    return this.answer()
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
