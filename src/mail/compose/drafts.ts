import { isJsonMap, listMaps, parseJsonMap, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { perSession, type UserSession } from '@/core/session'
import { files } from '@/platform/files'
import { mailRecordToMap, parseMailRecord } from '../record/mail-record'
import { composeTypes } from '../send/save-mail'
import type { MailComposeArgs } from './compose-args'

/**
 * The mails that are being written. The device keeps them until they are saved, sent or given up, so that the end of the
 * app takes none away.
 */
class ComposeDrafts {
  private readonly folder: string
  /** Those on whose pages the user writes, each with what tells the other windows of the app that he has stopped. */
  private readonly open = new Map<string, () => void>()
  /** Where the attachments lie that have been written already. */
  private readonly paths = new WeakMap<File, string>()

  constructor(session: UserSession) {
    const owner = [session.databaseName, session.userName].map(encodeURIComponent)
    this.folder = `mail-drafts/${owner.join('/')}`
  }

  begin(id = `${Date.now()}`) {
    const writing = new Promise<void>((resolve) => this.open.set(id, resolve))
    void navigator.locks.request(`${this.folder}/${id}`, () => writing)
    return id
  }

  async save(id: string, { files: attachments = [], existing, ...args }: MailComposeArgs) {
    if (!this.open.has(id)) return
    const names: string[] = []
    for (const file of attachments) names.push(await this.keepFile(id, file))
    if (!this.open.has(id)) return
    const draft = { ...args, names, existing: existing && mailRecordToMap(existing) }
    await files.write('documents', `${this.folder}/${id}/draft.json`, JSON.stringify(draft))
  }

  /** Its page has closed; what is still there then was never finished. */
  release(id: string) {
    this.open.get(id)?.()
    this.open.delete(id)
  }

  async end(id: string) {
    this.release(id)
    await files.remove('documents', `${this.folder}/${id}`)
  }

  /** The last mail that the app's end has interrupted, as it was then. */
  async findUnfinished(): Promise<MailComposeArgs | undefined> {
    const found = await files.list('documents', this.folder)
    const { held = [] } = await navigator.locks.query()
    const open = new Set(held.map(({ name }) => name))
    const ids = found.map(({ name }) => name).filter((name) => !open.has(`${this.folder}/${name}`))
    const id = ids.toSorted().at(-1)
    if (!id) return undefined
    const draft = await this.load(id).catch(debugLog)
    // One that can't be read any more is none.
    if (!draft) await this.end(id)
    return draft ?? undefined
  }

  private async load(id: string): Promise<MailComposeArgs | undefined> {
    const path = `${this.folder}/${id}`
    const text = await (await files.read('documents', `${path}/draft.json`)).text()
    const draft = parseJsonMap(text) ?? {}
    const { existing, type, mail_id, customer_id, contact_id, handedOver } = draft
    const attachments: File[] = []
    const missing: string[] = []
    const places = Array.isArray(draft.names) ? draft.names.map(textOf) : []
    for (const place of places) {
      // A name may hold strokes itself: "Offer 3/2026.pdf".
      const name = place.slice(path.length + 1).replace(/^[^/]*\//, '')
      const content = await files.read('documents', place).catch(debugLog)
      if (content) {
        const file = new File([content], name)
        this.paths.set(file, place)
        attachments.push(file)
      } else missing.push(name)
    }
    return {
      type: composeTypes.find((name) => name === type) ?? 'ctNew',
      to: textOf(draft.to),
      cc: textOf(draft.cc),
      bcc: textOf(draft.bcc),
      secret: textOf(draft.secret),
      subject: textOf(draft.subject),
      account: textOf(draft.account),
      body: textOf(draft.body),
      note: textOf(draft.note),
      colleagues: listMaps(draft.colleagues).map((user) => ({
        key: textOf(user.key),
        text: textOf(user.text),
      })),
      files: attachments,
      missing,
      mail_id: Number(mail_id ?? 0),
      customer_id: Number(customer_id ?? 0),
      contact_id: Number(contact_id ?? 0),
      existing: isJsonMap(existing) ? parseMailRecord(existing) : undefined,
      ...(handedOver ? { handedOver: textOf(handedOver) } : {}),
      draft: id,
    }
  }

  private async keepFile(id: string, file: File) {
    const known = this.paths.get(file)
    if (known) return known
    const path = `${this.folder}/${id}/${crypto.randomUUID()}/${file.name}`
    try {
      await files.write('documents', path, file)
      this.paths.set(file, path)
    } catch (error) {
      // A device without room for it may still have some for what was written.
      debugLog(error)
    }
    return path
  }
}

export const composeDrafts = perSession((session) => new ComposeDrafts(session))
