/*
 * Fills a user's mailbox with made-up mails. `mailsOf` walks back in time from now and has
 * `writeMail` make each mail: it draws what the mail is about, lets one of three writers choose
 * the sender and the texts that suit them, and puts both together. A single `Random`, made from
 * the user's id, is handed through all of these steps, so a draw that is added, left out or moved
 * changes what the later ones get. The dates hang on the clock as well and move on with each call.
 */
import { customers } from './customers.ts'
import {
  colleagueTexts,
  customerTexts,
  supplierTexts,
  type MailText,
  type Matter,
} from './mail-texts.ts'
import { products } from './products.ts'
import { Random } from './random.ts'
import { suppliers } from './suppliers.ts'
import { users, type User } from './users.ts'

export interface SampleMail extends MailText {
  from: { name: string; address: string }
  to: { name: string; address: string }
  /** Colleagues and others who got it too. */
  cc: string[]
  date: Date
  matter: Matter
  /** An earlier mail of the user that this one answers. */
  quoted?: string
  /**
   * Lines from top to bottom: customers and suppliers open with a greeting, colleagues have just a
   * name and a phone number.
   */
  signature: string[]
}

const hour = 3_600_000
const sellingRoles = ['salesManager', 'salesperson']
const contactCount = 60

/** The mails that a user has got in the last months, the oldest first. */
export function mailsOf(user: User): SampleMail[] {
  const random = new Random(user.id * 1000)
  const sells = sellingRoles.includes(user.role)
  const mails: SampleMail[] = []
  let date = Date.now() - random.between(1, 5) * hour
  // Whoever sells gets 160 mails, others 60. With steps of up to 30 hours, 160 mails reach back
  // 200 days at most.
  for (let left = sells ? 160 : 60; left > 0; left--) {
    // The draw for a customer is made only for users who sell, and before `writeMail` makes its
    // own.
    mails.push(writeMail(user, new Date(date), random, sells && random.next() < 0.6))
    date -= random.between(1, 30) * hour
  }
  // The loop goes from the newest mail to the oldest, so the list is turned round at the end.
  return mails.toReversed()
}

function writeMail(user: User, date: Date, random: Random, fromCustomer: boolean): SampleMail {
  // Quantities are multiples of 50: a draw of 4 gives 200, one of 60 gives 3000. The generator
  // goes along in the matter, so that a text can draw details of its own.
  const matter: Matter = {
    product: random.pick(products),
    quantity: random.between(4, 60) * 50,
    number: `${random.pick(['SC', 'PO', 'LX'])}${date.getFullYear()}${random.between(1000, 9999)}`,
    days: random.between(2, 12),
    random,
  }
  // For a seller about 60% of the mails come from customers; the other 40% are split again, into
  // some 16% from colleagues and 24% from suppliers.
  const write = fromCustomer ? writeCustomer : random.next() < 0.4 ? writeColleague : writeSupplier
  // `texts` is taken out here because the rest is spread into the mail, which should hold just
  // `from` and `signature` of it.
  const { texts, ...sender } = write(user, random)
  const text = random.pick(texts)(matter)
  const isAnswer = random.next() < 0.3
  // The subject has to come after `...text`, or the plain one would replace the one with "Re: ".
  // Without an answer `false` is spread, which adds nothing, so `quoted` is missing rather than
  // empty.
  return {
    ...text,
    ...sender,
    subject: isAnswer ? `Re: ${text.subject}` : text.subject,
    ...(isAnswer && { quoted: fromCustomer ? quotes.en(user) : quotes.zh(user) }),
    to: { name: fromCustomer ? user.englishName : user.name, address: user.email },
    cc: random.next() < 0.2 ? [random.pick(users).email] : [],
    date,
    matter,
  }
}

function writeCustomer(user: User, random: Random) {
  // A sales manager gets mail from anybody's customers, a salesperson only from those with their
  // own code as the owner. The cut to 60 comes after this filter, so it counts customers that the
  // user may have.
  const own = customers(200).filter(
    ({ owner }) => user.role === 'salesManager' || owner === user.code,
  )
  const { name, phone, website, contacts } = random.pickEarly(own.slice(0, contactCount))
  const contact = random.pick(contacts)
  return {
    texts: customerTexts,
    from: { name: contact.name, address: contact.email },
    signature: ['Best regards', contact.name, contact.position, name, phone, website],
  }
}

function writeColleague(user: User, random: Random) {
  // The first user never writes as a colleague. The user is left out by identity, so callers must
  // pass the object from `users` itself; with a copy, people could get mail from themselves.
  const { name, email, phone } = random.pick(users.slice(1).filter((other) => other !== user))
  return { texts: colleagueTexts, from: { name, address: email }, signature: [name, phone] }
}

/**
 * The user isn't needed, but `writeMail` calls all three writers with the same arguments.
 */
function writeSupplier(_: User, random: Random) {
  const { name, contact, mobile, email } = random.pick(suppliers)
  return {
    texts: supplierTexts,
    from: { name: `${contact}（${name.zh}）`, address: email },
    signature: ['顺祝商祺！', contact, name.zh, mobile],
  }
}

/**
 * What the user wrote earlier, signed with the name that goes with the language: customers are
 * answered in English, all others in Chinese.
 */
const quotes = {
  en: ({ englishName }: User) =>
    `Thank you for your message. We are checking this with the factory and will come back to you tomorrow. ${englishName}`,
  zh: ({ name }: User) => `麻烦确认一下，客户今天在催。${name}`,
}
