import { createHash, randomBytes } from 'node:crypto'
import { samplePassword, type User } from './data/users.ts'
import type { Language } from './texts.ts'

export class Account {
  /** The guid of the uploaded picture; without one the server draws the user's name. */
  avatarGuid = ''
  /** That of the user's last request: what comes over the socket names none. */
  language: Language = 'zh'
  private salt = ''
  private passwordHash = ''

  constructor(readonly user: User) {
    this.setPassword(samplePassword)
  }

  setPassword(password: string) {
    this.salt = randomBytes(16).toString('hex')
    this.passwordHash = this.hash(password)
  }

  hasPassword(password: string): boolean {
    return this.hash(password) === this.passwordHash
  }

  private hash(password: string): string {
    return createHash('sha256').update(this.salt).update(password).digest('hex')
  }
}
