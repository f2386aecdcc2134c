/*
 * Answers POP3 commands line by line. USER only notes the name; PASS opens the box with it and
 * copies the mails, and until that has worked, everything but CAPA, USER, PASS and QUIT is
 * refused. After that answerInside works from the copy alone. QUIT sets the flag on which the line
 * server closes the connection.
 */
import type { Answer, Conversation } from './line-server.ts'
import { headOf, type Mailboxes, type StoredMail } from './mailboxes.ts'

/** One client's visit to a mailbox over POP3. Nothing is ever deleted. */
export class Pop3Conversation implements Conversation {
  readonly greeting = '+OK ready\r\n'
  ended = false
  private user = ''
  private mails: readonly StoredMail[] | undefined

  constructor(private readonly boxes: Mailboxes) {}

  async answer(line: string): Promise<Answer> {
    const [, name = '', argument = ''] = /^(\S*) ?(.*)$/.exec(line) ?? []
    const command = name.toUpperCase()
    if (command === 'CAPA') return '+OK\r\nUSER\r\nUIDL\r\n.\r\n'
    if (command === 'USER') {
      this.user = argument
      return '+OK\r\n'
    }
    if (command === 'PASS') return this.openBox(argument)
    if (command === 'QUIT') {
      this.ended = true
      return '+OK bye\r\n'
    }
    return this.mails ? answerInside(this.mails, command, argument) : refuse('log in first')
  }

  private async openBox(password: string) {
    const box = await this.boxes.open(this.user, password)
    if (!box) return refuse('[AUTH] wrong name or password')
    // Clients ask by position, so mails delivered during the visit must not change this list; they
    // show after the next PASS.
    this.mails = [...box]
    return `+OK ${box.length} messages\r\n`
  }
}

function answerInside(mails: readonly StoredMail[], command: string, argument: string): Answer {
  const size = mails.reduce((sum, { content }) => sum + content.length, 0)
  if (command === 'STAT') return `+OK ${mails.length} ${size}\r\n`
  if (command === 'UIDL') return listing(mails.map(({ uid }) => uid))
  if (command === 'LIST') return listing(mails.map(({ content }) => `${content.length}`))
  if (command !== 'RETR' && command !== 'TOP') return refuse('unknown command')
  // Messages count from 1. For TOP, "2 0" is read as 2, and an argument without a number gives
  // NaN, which finds no mail.
  const mail = mails[Number.parseInt(argument, 10) - 1]
  if (!mail) return refuse('no such message')
  // Of the text below the head nobody has asked for any line.
  return ['+OK\r\n', withDots(command === 'TOP' ? headOf(mail.content) : mail.content), '.\r\n']
}

const refuse = (why: string) => `-ERR ${why}\r\n`

function listing(values: string[]) {
  return `+OK\r\n${values.map((value, index) => `${index + 1} ${value}\r\n`).join('')}.\r\n`
}

/** Byte for byte; a dot at the start of a line is doubled. */
function withDots(content: Buffer) {
  // Latin1 makes one character of each byte and back, whatever the mail's charset. A line with a
  // single dot would end the answer early, so ".5 mm" goes out as "..5 mm".
  const text = content.toString('latin1').replace(/^\./gm, '..')
  // The closing dot needs a line of its own, even after a mail that stops in mid-line.
  return Buffer.from(text.endsWith('\n') ? text : `${text}\r\n`, 'latin1')
}
