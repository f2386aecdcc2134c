import type { JsonMap } from '@/core/json'
import { fromBase64 } from '@/platform/streams/base64'
import { readFields } from '@/core/record-fields'
import { MailServerError, type MailServerLogin } from '../servers/connection'

const receiveFields = {
  id: 'integer',
  /** 0: POP3; 1: IMAP. */
  server_type: 'integer',
  server: 'text',
  port: 'integer',
  display_name: 'text',
  user_id: 'text',
  email_addr: 'text',
  is_ssl: 'flag',
  /** 0: inbox; 1: sent mails; 2 and 3: deleted ones. Only IMAP knows them. */
  box_type: 'integer',
  email_from_type: 'integer',
} as const

const smtpFields = {
  id: 'integer',
  server: 'text',
  port: 'integer',
  /** The sender's name. */
  from_name: 'text',
  user_id: 'text',
  email_addr: 'text',
  reply_addr: 'text',
  is_ssl: 'flag',
  is_use: 'flag',
  is_default: 'flag',
} as const

/** An account from which mail is received. */
export type MailReceiveAccount = ReturnType<typeof parseReceiveAccount>

/** An account through which mail is sent. */
export type SmtpAccount = ReturnType<typeof parseSmtpAccount>

export function parseReceiveAccount(map: JsonMap) {
  return { ...readFields(map, receiveFields), password: readPassword(map) }
}

export function parseSmtpAccount(map: JsonMap) {
  return { ...readFields(map, smtpFields), password: readPassword(map) }
}

/** The default one is the last that the server names so, else the first. */
export function defaultSmtpAccount(accounts: readonly SmtpAccount[]) {
  return accounts.findLast(({ is_default }) => is_default) ?? accounts[0]
}

/** An account as the company has it now: a password that was wrong may have been corrected since it was loaded. */
export function readAnew<Account extends { id: number | null }>(
  account: Account,
  current: readonly Account[] | undefined | void,
): Account {
  return current?.find(({ id }) => id === account.id) ?? account
}

export function receiveAccountDisplayName(account: MailReceiveAccount | undefined) {
  return account?.display_name || account?.email_addr || ''
}

export function loginOf(account: MailReceiveAccount | SmtpAccount): MailServerLogin {
  const { server, port, is_ssl, user_id, password } = account
  if (!server || !port) throw new MailServerError('unreachable')
  return { host: server, port, tls: is_ssl === true, userName: user_id ?? '', password }
}

/** It lives in memory only. An account without one holds up no other: at most its own login fails. */
function readPassword(map: JsonMap) {
  const { password } = readFields(map, { password: 'text' })
  return new TextDecoder().decode(fromBase64(password ?? ''))
}
