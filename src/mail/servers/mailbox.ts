/** A mail as its server lists it. */
export interface ListedMail {
  /** What stays the same when the mailbox is opened again; empty where a server has no such thing. */
  uid: string
  /** In bytes. */
  size: number
  /** The place in the mailbox, good for as long as it is open. */
  number: number
  /** When it came into the mailbox, in milliseconds; only where there is a `numbering`. */
  arrived?: number
}

/** An open mailbox on a mail server. */
export interface Mailbox {
  /** In the order in which they are to be received. */
  readonly mails: readonly ListedMail[]
  /** When this has changed, the server has given all uids anew; undefined: it never does. */
  readonly numbering?: string
  /** What stands above the text of a mail. */
  head(mail: ListedMail): Promise<Uint8Array<ArrayBuffer>>
  /** The whole mail, byte for byte. */
  fetch(mail: ListedMail): Promise<Uint8Array<ArrayBuffer>>
  quit(): Promise<void>
}
