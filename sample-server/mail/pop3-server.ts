import type { Conversation } from './line-server.ts'
import { headOf, type Mailboxes, type StoredMail } from './mailboxes.ts'

/** One client's visit to a mailbox over POP3. Nothing is ever deleted. */
export class Pop3Conversation implements Conversation {
  readonly greeting = '+OK ready\r\n'
  ended = false
  private user = ''
  private mails: readonly StoredMail[] | undefined

  constructor(private readonly boxes: Mailboxes) {}

  async answer(line: string) {
    const [, command = '', argument = ''] = /^(\S*) ?(.*)$/.exec(line) ?? []
    const known = commands[command.toUpperCase()]
    if (known) return known.call(this, argument)
    return this.mails ? this.answerInside(command.toUpperCase(), argument) : refuse('log in first')
  }

  setUser(user: string) {
    this.user = user
    return '+OK\r\n'
  }

  async openBox(password: string) {
    const box = await this.boxes.open(this.user, password)
    if (!box) return refuse('[AUTH] wrong name or password')
    this.mails = [...box]
    return `+OK ${box.length} messages\r\n`
  }

  quit() {
    this.ended = true
    return '+OK bye\r\n'
  }

  private answerInside(command: string, argument: string) {
    const mails = this.mails ?? []
    const size = mails.reduce((sum, { content }) => sum + content.length, 0)
    const mail = mails[Number(argument) - 1]
    if (command === 'STAT') return `+OK ${mails.length} ${size}\r\n`
    if (command === 'UIDL') return listing(mails.map(({ uid }) => uid))
    if (command === 'LIST') return listing(mails.map(({ content }) => `${content.length}`))
    if (command === 'TOP') return this.answerHead(argument)
    if (command !== 'RETR') return refuse('unknown command')
    return mail ? ['+OK\r\n', withDots(mail.content), '.\r\n'] : refuse('no such message')
  }

  /** Of the text below the head nobody has asked for any line. */
  private answerHead(argument: string) {
    const mail = this.mails?.[Number(argument.split(' ')[0]) - 1]
    return mail ? ['+OK\r\n', withDots(headOf(mail.content)), '.\r\n'] : refuse('no such message')
  }
}

const commands: Record<
  string,
  (this: Pop3Conversation, argument: string) => string | Promise<string>
> = {
  CAPA: () => '+OK\r\nUSER\r\nUIDL\r\n.\r\n',
  USER: Pop3Conversation.prototype.setUser,
  PASS: Pop3Conversation.prototype.openBox,
  QUIT: Pop3Conversation.prototype.quit,
}

const refuse = (why: string) => `-ERR ${why}\r\n`

function listing(values: string[]) {
  return `+OK\r\n${values.map((value, index) => `${index + 1} ${value}\r\n`).join('')}.\r\n`
}

/** Byte for byte; a dot at the start of a line is doubled. */
function withDots(content: Buffer) {
  const text = content.toString('latin1').replace(/^\./gm, '..')
  return Buffer.from(text.endsWith('\n') ? text : `${text}\r\n`, 'latin1')
}
