import { mailsOf } from '../data/mails.ts'
import { samplePassword, users, type User } from '../data/users.ts'
import { oddMails } from './odd-mails.ts'
import { writeSampleMail } from './write-sample-mail.ts'

export interface StoredMail {
  uid: string
  content: Buffer
  arrived: Date
}

/** What stands above the text, with the empty line between. */
export function headOf(content: Buffer) {
  const end = /\r?\n\r?\n/.exec(content.toString('latin1'))
  return end ? content.subarray(0, end.index + end[0].length) : content
}

/** The box that all of the sales staff read. */
export const sharedAddress = 'sales@example.com'
const sharedBy = users.find(({ code }) => code === 'linyue')

const filled = new Map<string, Promise<StoredMail[]>>()

/** What lies in a user's box when the company's day begins; the odd ones came last, to the first salesman's. */
export function firstMailsOf(address: string): Promise<StoredMail[]> {
  const mails = filled.get(address) ?? writeMails(address)
  filled.set(address, mails)
  return mails
}

async function writeMails(address: string) {
  const user = ownerOf(address)
  if (!user) return []
  // The shared box holds other mails than its owner's.
  const id = address === sharedAddress ? user.id + users.length : user.id
  const mails = await Promise.all(
    mailsOf({ ...user, id, email: address }).map(async (mail) => ({
      content: await writeSampleMail(mail),
      arrived: mail.date,
    })),
  )
  const odd = user.code === 'demo' ? Object.values(oddMails) : []
  for (const write of odd) mails.push({ content: write(address), arrived: new Date() })
  return mails.map((mail, index) => ({ uid: `${index + 1}`, ...mail }))
}

function ownerOf(address: string): User | undefined {
  return address === sharedAddress ? sharedBy : users.find(({ email }) => email === address)
}

/** The company's mailboxes; they end with the server. */
export class Mailboxes {
  /** Another one tells that all mails have got new uids. */
  numbering = 1
  private readonly boxes = new Map<string, Promise<StoredMail[]>>()

  /** Undefined: the password is wrong, or nobody has that address. */
  open(address: string, password: string) {
    return password === samplePassword && ownerOf(address) ? this.boxOf(address) : undefined
  }

  has(address: string) {
    return ownerOf(address) !== undefined
  }

  async deliver(address: string, content: Buffer) {
    const box = await this.boxOf(address)
    box.push({ uid: `${Number(box.at(-1)?.uid ?? 0) + 1}`, content, arrived: new Date() })
  }

  private boxOf(address: string) {
    const box = this.boxes.get(address) ?? firstMailsOf(address).then((mails) => [...mails])
    this.boxes.set(address, box)
    return box
  }
}
