import {
  MailServerError,
  openMailServer,
  plainCredentials,
  type MailConnection,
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
export function openImapMailbox(
  login: MailServerLogin,
  folder: ImapFolder,
  options: MailServerOptions = {},
): Promise<Mailbox | undefined> {
  return openMailServer(login, options, async (connection) => {
    const client = new ImapClient(connection)
    const quit = () => connection.quit('END LOGOUT')
    await client.logIn(login)
    const numbering = await client.select(folder)
    if (numbering === undefined) return void (await quit())
    return {
      mails: await client.list(),
      numbering,
      head: ({ uid }) => client.fetch(uid, 'BODY.PEEK[HEADER]'),
      fetch: ({ uid }) => client.fetch(uid, 'BODY[]'),
      quit,
    }
  })
}

class ImapClient {
  private lastTag = 0
  private isEmpty = false

  constructor(private readonly connection: MailConnection) {}

  async logIn(login: MailServerLogin) {
    await this.connection.line()
    const abilities = await this.connection.secure(this, 'STARTTLS')
    // The other way takes no letters outside of ASCII.
    if (abilities.includes('AUTH=PLAIN')) {
      await this.ask('AUTHENTICATE PLAIN', plainCredentials(login))
    } else {
      // Such a server takes no password in the open, and it must not travel for nothing.
      const isInVain = !login.tls && abilities.includes('LOGINDISABLED')
      if (isInVain) throw new MailServerError('unprotected')
      await this.ask(`LOGIN ${quoted(login.userName)} ${quoted(login.password)}`)
    }
    // Some providers open a mailbox only to programs that tell their name.
    if (abilities.includes('ID')) await this.ask('ID ("name" "ERP")')
  }

  /**
   * Opens the folder by its usual name, else the one that the server has for the purpose. Answers what its uids belong
   * to; undefined: there is no such folder.
   */
  async select(folder: ImapFolder) {
    try {
      return await this.open(folder.toUpperCase())
    } catch (error) {
      const isRefused = error instanceof MailServerError && error.kind === 'refused'
      // Everybody has an inbox: a server that doesn't open it says why.
      if (!isRefused || folder === 'inbox') throw error
    }
    const folders = await this.ask('LIST "" "*"')
    for (const { text, pieces } of folders) {
      const [, flags = '', name = ''] = /^\* LIST \((.*?)\) (?:".*?"|NIL) (.+)$/i.exec(text) ?? []
      if (!flags.toLowerCase().split(' ').includes(`\\${folder}`)) continue
      return this.open(name === '{}' ? quoted(new TextDecoder().decode(pieces[0])) : name)
    }
    return undefined
  }

  async list(): Promise<ListedMail[]> {
    // Some servers refuse to look through a folder without mails.
    if (this.isEmpty) return []
    const answers = await this.ask('UID FETCH 1:* (UID RFC822.SIZE INTERNALDATE)')
    const mails = answers.flatMap(({ text }) => {
      const number = /^\* (\d+) FETCH /i.exec(text)?.[1]
      const uid = /\bUID (\d+)/i.exec(text)?.[1]
      const size = /\bRFC822\.SIZE (\d+)/i.exec(text)?.[1]
      const date = /\bINTERNALDATE " ?(\d+)-(\w+)-([^"]+)"/i.exec(text)?.slice(1).join(' ')
      const arrived = Date.parse(date ?? '') || 0
      return number && uid
        ? [{ number: Number(number), uid, size: Number(size ?? 0), arrived }]
        : []
    })
    return mails.toSorted((a, b) => b.number - a.number)
  }

  async fetch(uid: string, part: string) {
    const answers = await this.ask(`UID FETCH ${uid} ${part}`)
    const [content] = answers.flatMap(({ text, pieces }) => (/ FETCH /i.test(text) ? pieces : []))
    // It was removed in the meantime.
    if (!content) throw new MailServerError('refused')
    return content
  }

  async abilities() {
    const answers = await this.ask('CAPABILITY')
    return answers.flatMap(({ text }) => text.toUpperCase().split(' '))
  }

  /** Sends a command and, when the server asks for it, `more`; answers all that it says until it is done. */
  async ask(command: string, more?: string): Promise<ImapAnswer[]> {
    const tag = `A${++this.lastTag}`
    this.connection.send(`${tag} ${command}`)
    const answers = []
    for (;;) {
      const answer = await this.answer()
      const { text } = answer
      if (text.startsWith('+') && more !== undefined) this.connection.send(more)
      else if (!text.startsWith(`${tag} `)) answers.push(answer)
      else if (/^\S+ OK\b/i.test(text)) return answers
      else throw new MailServerError('refused', text.replace(/^\S+ (NO|BAD) (\[.*?\] )?/i, ''))
    }
  }

  private async open(name: string) {
    const answers = (await this.ask(`SELECT ${name}`)).map(({ text }) => text)
    this.isEmpty = answers.some((text) => /^\* 0 EXISTS/i.test(text))
    return /\[UIDVALIDITY (\d+)/i.exec(answers.join())?.[1] ?? ''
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
