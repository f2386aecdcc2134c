/*
 * Answers IMAP commands line by line and hands out mails by uid, whole or only the head. LOGIN
 * opens the box, SELECT copies its mails and UID FETCH reads that copy, so a client has to send
 * them in this order. A string from carryOut becomes a NO under the client's tag, while a list of
 * pieces goes out ahead of the OK. LOGOUT sets the flag on which the line server closes the
 * connection.
 */
import type { Answer, Conversation } from './line-server.ts'
import { headOf, type Mailboxes, type StoredMail } from './mailboxes.ts'

/** One client's visit over IMAP: it can log in, list and read. */
export class ImapConversation implements Conversation {
  readonly greeting = '* OK ready\r\n'
  ended = false
  private box: readonly StoredMail[] | undefined
  private mails: readonly StoredMail[] = []

  constructor(private readonly boxes: Mailboxes) {}

  async answer(line: string): Promise<Answer> {
    // UID belongs to the command: "a1 uid fetch 2:* (UID)" gives the tag a1, the command "uid
    // fetch" and the rest "2:* (UID)".
    const [, tag = '*', command = '', rest = ''] = /^(\S+) (UID \S+|\S+) ?(.*)$/i.exec(line) ?? []
    const answers = await this.carryOut(command.toUpperCase(), rest)
    if (typeof answers === 'string') return `${tag} NO ${answers}\r\n`
    return [...answers, `${tag} OK done\r\n`]
  }

  /** What comes before the final word, or why nothing does. */
  private async carryOut(command: string, rest: string): Promise<string | (string | Buffer)[]> {
    if (command === 'CAPABILITY') return ['* CAPABILITY IMAP4rev1\r\n']
    if (command === 'LOGOUT') {
      this.ended = true
      return ['* BYE\r\n']
    }
    if (command === 'LOGIN') {
      const [name = '', password = ''] = readWords(rest)
      this.box = await this.boxes.open(name, password)
      return this.box ? [] : '[AUTHENTICATIONFAILED] wrong name or password'
    }
    if (!this.box) return 'log in first'
    if (command === 'LIST') return ['* LIST (\\HasNoChildren) "/" INBOX\r\n']
    if (command === 'SELECT') {
      if (readWords(rest)[0]?.toUpperCase() !== 'INBOX') return 'no such mailbox'
      // A copy, since deliver pushes into the box itself: the sequence numbers stay as announced,
      // and newer mails show after the next SELECT.
      this.mails = [...this.box]
      const numbering = `* OK [UIDVALIDITY ${this.boxes.numbering}]\r\n`
      return [`* ${this.mails.length} EXISTS\r\n`, numbering]
    }
    if (command !== 'UID FETCH') return 'unknown command'
    return this.mails.length ? this.fetch(rest) : 'the specified message set is invalid'
  }

  private fetch(rest: string) {
    // "2:4 " means the uids 2 to 4, "2:* " all from 2 on, and "5 " has no second number, so it
    // also ends at 5.
    const [, first, last] = /^(\d+)(?::(\d+|\*))? /.exec(rest) ?? []
    const end = last === '*' ? Infinity : Number(last ?? first)
    const part = /BODY(?:\.PEEK)?(\[.*\])/.exec(rest)?.[1]
    return this.mails.flatMap(({ uid, content, arrived }, index) => {
      if (Number(uid) < Number(first) || Number(uid) > end) return []
      const date = formatArrival(arrived)
      const head = `* ${index + 1} FETCH (UID ${uid} RFC822.SIZE ${content.length} INTERNALDATE "${date}"`
      const asked = part === '[HEADER]' ? headOf(content) : content
      // The number in braces counts bytes, which tells the client where the mail ends, so the
      // buffer has to follow unchanged.
      return part ? [`${head} BODY${part} {${asked.length}}\r\n`, asked, ')\r\n'] : [`${head})\r\n`]
    })
  }
}

/** As "01-Feb-2026 08:30:00 +0000". */
function formatArrival(arrived: Date) {
  const [, day, month, year, time] = arrived.toUTCString().split(' ')
  return `${day}-${month}-${year} ${time} +0000`
}

function readWords(text: string) {
  // An empty quoted word is still a word, hence the test for undefined; "a\"b" in quotes is read
  // as a"b.
  return [...text.matchAll(/"((?:\\.|[^"\\])*)"|(\S+)/g)].map(([, quoted, plain = '']) =>
    quoted === undefined ? plain : quoted.replace(/\\(.)/g, '$1'),
  )
}
