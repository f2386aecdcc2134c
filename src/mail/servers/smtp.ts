import { joinBytes } from '@/platform/http/connection'
import { asciiAddress } from '../mime/addresses'
import {
  encodeBase64,
  MailServerError,
  openMailServer,
  plainCredentials,
  type MailConnection,
  type MailServerLogin,
  type MailServerOptions,
} from './connection'

/** What a mail is sent with; who gets it stands here, whatever its header says. */
export interface Envelope {
  from: string
  to: readonly string[]
}

interface SmtpOptions extends MailServerOptions {
  /** How much of a large mail has left. */
  onProgress?: ((fraction: number) => void) | undefined
}

interface SmtpAnswer {
  code: number
  words: string
}

/** What is read of the mail and sent at once. */
const PIECE = 0x40000
const DOT = 46
const LINE_FEED = 10

/**
 * Sends a mail to all recipients or, when the server refuses one of them, to none. It has gone out when this ends
 * well. After an "unconfirmed" nobody knows; after every other failure it has not.
 */
export function sendOverSmtp(
  login: MailServerLogin,
  { from, to }: Envelope,
  mail: Blob,
  { onProgress, ...options }: SmtpOptions = {},
) {
  return openMailServer(login, options, async (connection) => {
    const client = new SmtpClient(connection)
    await client.logIn(login)
    await client.ask(`MAIL FROM:<${bare(from)}>`)
    await client.nameRecipients(to)
    await client.ask('DATA')
    await client.sendContent(mail, onProgress)
    await connection.quit('QUIT')
  })
}

class SmtpClient {
  constructor(private readonly connection: MailConnection) {}

  async logIn(login: MailServerLogin) {
    await this.answer()
    const abilities = await this.connection.secure(this, 'STARTTLS')
    if (!login.userName) return
    const methods = abilities.find((ability) => /^AUTH[ =]/.test(ability)) ?? ''
    if (methods.includes('PLAIN') && !methods.includes('LOGIN')) {
      await this.ask(`AUTH PLAIN ${plainCredentials(login)}`)
      return
    }
    await this.ask('AUTH LOGIN')
    await this.ask(encodeBase64(login.userName))
    await this.ask(encodeBase64(login.password))
  }

  /** Asks for all of them, so that the user hears of every wrong address at once. */
  async nameRecipients(addresses: readonly string[]) {
    const refusals = []
    for (const address of addresses) {
      const { code, words } = await this.say(`RCPT TO:<${bare(address)}>`)
      if (code >= 400) refusals.push(`${code}: ${words}`)
    }
    if (refusals.length) throw new MailServerError('refused', refusals.join('\n'))
  }

  async sendContent(mail: Blob, onProgress?: SmtpOptions['onProgress']) {
    let last = LINE_FEED
    for (let at = 0; at < mail.size; at += PIECE) {
      const piece = new Uint8Array(await mail.slice(at, at + PIECE).arrayBuffer())
      await this.connection.write(doubleDots(piece, last))
      last = piece.at(-1) ?? last
      if (at + PIECE < mail.size) onProgress?.((at + PIECE) / mail.size)
    }
    // What is on its way now can't be called back, and the server may look at it for long.
    this.connection.ignoreCancel()
    this.connection.timeout *= 5
    try {
      if (last !== LINE_FEED) await this.connection.write(Uint8Array.of(13, LINE_FEED))
      await this.ask('.')
    } catch (error) {
      if (error instanceof MailServerError && error.kind === 'refused') throw error
      throw new MailServerError('unconfirmed')
    }
  }

  /** Sends a command that the server must accept. */
  async ask(command: string) {
    const { code, words } = await this.say(command)
    if (code >= 400) throw new MailServerError('refused', `${code}: ${words}`)
    return words
  }

  async abilities() {
    return (await this.ask('EHLO [127.0.0.1]')).toUpperCase().split('\n')
  }

  private async say(command: string) {
    this.connection.send(command)
    return this.answer()
  }

  private async answer(): Promise<SmtpAnswer> {
    const lines = []
    for (;;) {
      const [, code, more, words = ''] =
        /^(\d{3})([ -]?)(.*)$/.exec(await this.connection.line()) ?? []
      if (!code) throw new MailServerError('closed')
      lines.push(words)
      if (more !== '-') return { code: Number(code), words: lines.join('\n') }
    }
  }
}

/** A line that begins with a dot gets a second one: a dot alone ends the mail. */
function doubleDots(piece: Uint8Array<ArrayBuffer>, before: number) {
  const parts = []
  let from = 0
  for (let at = piece.indexOf(DOT); at >= 0; at = piece.indexOf(DOT, at + 1)) {
    if ((at ? piece[at - 1] : before) !== LINE_FEED) continue
    parts.push(piece.subarray(from, at), Uint8Array.of(DOT))
    from = at
  }
  return parts.length ? joinBytes([...parts, piece.subarray(from)]) : piece
}

/** An address can't bring options of its own along. */
function bare(address: string) {
  if (/[\s<>\p{Cc}]/u.test(address)) throw new MailServerError('refused', address)
  return asciiAddress(address)
}
