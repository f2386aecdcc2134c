/*
 * Derives the mail accounts of the sample users from the list of users; nothing is stored. The ids
 * carry the link back: a user's accounts start at ten times his own id, and `findReceiveAccount`
 * undoes that. Without a place given, accounts point to the local machine and the usual ports.
 */
import { samplePassword, users, type User } from '../data/users.ts'
import { sharedAddress } from './mailboxes.ts'
import type { MailServer } from './mail-server.ts'

type Place = Pick<MailServer, 'host' | 'ports'>

/** Where the boxes are when the ERP server runs without the mail server. */
const nowhere: Place = { host: '127.0.0.1', ports: { pop3: 110, imap: 143, smtp: 25 } }

const password = Buffer.from(samplePassword).toString('base64')

/** The accounts from which a user receives: his own and, in sales, the one that all share. */
export function receiveAccountsOf(user: User, { host, ports }: Place = nowhere) {
  const account = (id: number, address: string, name: string, type: 'pop3' | 'imap') => ({
    id,
    server_type: type === 'pop3' ? 0 : 1,
    server: host,
    port: ports[type],
    display_name: name,
    from_name: user.englishName,
    user_id: address,
    password,
    email_addr: address,
    is_ssl: false,
    is_use: true,
    box_type: 0,
    email_from_type: 0,
  })
  const own = account(user.id * 10, user.email, user.name, 'pop3')
  // Holds for `salesManager` and `salesperson`. User 7 gets the accounts 70 and 71; user 4, a
  // buyer, only 40.
  if (!user.role.startsWith('sales')) return [own]
  return [own, account(user.id * 10 + 1, sharedAddress, '业务公共邮箱', 'imap')]
}

export function smtpAccountsOf(user: User, { host, ports }: Place = nowhere) {
  return [
    {
      id: user.id * 10,
      server: host,
      port: ports.smtp,
      display_name: user.name,
      from_name: user.englishName,
      user_id: user.email,
      password,
      email_addr: user.email,
      reply_addr: '',
      is_ssl: false,
      is_use: true,
      is_default: true,
    },
  ]
}

/**
 * Id 71 leads to user 7 and then to his shared account. Id 41 finds user 4 but no such account, so
 * the result is undefined, as it is for an unknown user.
 */
export function findReceiveAccount(id: number) {
  const user = users.find((other) => other.id === Math.trunc(id / 10))
  const account = user && receiveAccountsOf(user).find((other) => other.id === id)
  return account && { user, address: account.email_addr }
}
