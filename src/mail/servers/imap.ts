import {
  greet,
  MailConnection,
  MailServerError,
  plainCredentials,
  type MailServerLogin,
  type MailServerOptions,
} from './connection'
import type { ListedMail, Mailbox } from './mailbox'

export type ImapFolder = 'inbox' | 'sent' | 'trash'

/** One answer of the server; in its text each piece of bytes stands as "{}". */
interface ImapAnswer {
  text: string
  pieces: Uint8Array<ArrayBuffer>[]
}

/** Opens a folder of a mailbox over IMAP; the newest mail comes first. Without that folder: nothing. */
export async function openImapMailbox(
  login: MailServerLogin,
  folder: ImapFolder,
  options: MailServerOptions = {},
): Promise<Mailbox | undefined> {
  const connection = await MailConnection.open(login, options)
  return greet(connection, async () => {
    const client = new ImapClient(connection)
    await client.logIn(login)
    if (await client.select(folder)) return new ImapMailbox(client, await client.list())
    await client.quit()
    return undefined
  })
}

class ImapMailbox implements Mailbox {
  constructor(
    private readonly client: ImapClient,
    readonly mails: readonly ListedMail[],
  ) {}

  fetch({ uid }: ListedMail) {
    return this.client.fetch(uid)
  }

  quit() {
    return this.client.quit()
  }
}

class ImapClient {
  private lastTag = 0

  constructor(private readonly connection: MailConnection) {}

  async logIn(login: MailServerLogin) {
    await this.connection.line()
    let abilities = await this.abilities()
    if (!login.tls && abilities.includes('STARTTLS')) {
      await this.ask('STARTTLS')
      await this.connection.startTls()
      abilities = await this.abilities()
    }
    // The other way takes no letters outside of ASCII.
    if (abilities.includes('AUTH=PLAIN')) {
      await this.ask('AUTHENTICATE PLAIN', plainCredentials(login))
    } else {
      await this.ask(`LOGIN ${quoted(login.userName)} ${quoted(login.password)}`)
    }
    // Some providers open a mailbox only to programs that tell their name.
    if (abilities.includes('ID')) await this.ask('ID ("name" "ERP")')
  }

  /** Opens the folder by its usual name, else the one that the server has for the purpose. */
  async select(folder: ImapFolder) {
    if (await this.opens(folder.toUpperCase())) return true
    const folders = await this.ask('LIST "" "*"')
    for (const { text, pieces } of folders) {
      const [, flags = '', name = ''] = /^\* LIST \((.*?)\) (?:".*?"|NIL) (.+)$/i.exec(text) ?? []
      if (!flags.toLowerCase().split(' ').includes(`\\${folder}`)) continue
      return this.opens(name === '{}' ? quoted(new TextDecoder().decode(pieces[0])) : name)
    }
    return false
  }

  async list(): Promise<ListedMail[]> {
    const answers = await this.ask('UID FETCH 1:* (UID RFC822.SIZE)')
    const mails = answers.flatMap(({ text }) => {
      const number = /^\* (\d+) FETCH /i.exec(text)?.[1]
      const uid = /\bUID (\d+)/i.exec(text)?.[1]
      const size = /\bRFC822\.SIZE (\d+)/i.exec(text)?.[1]
      return number && uid ? [{ number: Number(number), uid, size: Number(size ?? 0) }] : []
    })
    return mails.toSorted((a, b) => b.number - a.number)
  }

  async fetch(uid: string) {
    const answers = await this.ask(`UID FETCH ${uid} BODY[]`)
    const [content] = answers.flatMap(({ text, pieces }) => (/ FETCH /i.test(text) ? pieces : []))
    // It was removed in the meantime.
    if (!content) throw new MailServerError('refused')
    return content
  }

  async quit() {
    await this.ask('LOGOUT').catch(() => {})
    this.connection.close()
  }

  private async opens(name: string) {
    try {
      await this.ask(`SELECT ${name}`)
      return true
    } catch (error) {
      if (error instanceof MailServerError && error.kind === 'refused') return false
      throw error
    }
  }

  private async abilities() {
    const answers = await this.ask('CAPABILITY')
    return answers.flatMap(({ text }) => text.toUpperCase().split(' '))
  }

  /** Sends a command and, when the server asks for it, `more`; answers all that it says until it is done. */
  private async ask(command: string, more?: string): Promise<ImapAnswer[]> {
    const tag = `A${++this.lastTag}`
    await this.connection.send(`${tag} ${command}`)
    const answers = []
    for (;;) {
      const answer = await this.answer()
      const { text } = answer
      if (text.startsWith('+') && more !== undefined) await this.connection.send(more)
      else if (!text.startsWith(`${tag} `)) answers.push(answer)
      else if (/^\S+ OK\b/i.test(text)) return answers
      else throw new MailServerError('refused', text.replace(/^\S+ (NO|BAD) (\[.*?\] )?/i, ''))
    }
  }

  private async answer(): Promise<ImapAnswer> {
    const pieces = []
    let text = ''
    for (;;) {
      const line = await this.connection.line()
      const length = /\{(\d+)\}$/.exec(line)?.[1]
      if (!length) return { text: text + line, pieces }
      text += line.replace(/\{\d+\}$/, '{}')
      pieces.push(await this.connection.bytes(Number(length)))
    }
  }
}

function quoted(text: string) {
  return `"${text.replace(/["\\]/g, '\\$&')}"`
}
