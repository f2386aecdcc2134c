/*
 * Lists the mails that contain a text or meet the conditions of a form, and sends a search for
 * attachments to a page of its own. A scheme handed to the constructor is searched for as soon as
 * loading ends; the menu entries ask for one later. The rows read the current question through a
 * callback, so they follow whatever was asked last.
 */
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { AreaSearchPage } from '@/bills/search/area-search-page'
import type { QueryScheme } from '@/bills/conditions/query-scheme'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import { MailRows } from './mail-rows'

const MAILS = 20001
const ATTACHMENTS = 20002

/** The mails that contain a text, or that meet the conditions of a search form. */
export class MailSearchPage extends AreaSearchPage {
  readonly rows = new MailRows(() => this.search.asked, this.signal)

  constructor(private readonly scheme?: QueryScheme) {
    super({ module_id: moduleIds.mail, query_kind: MAILS, name: 'mail' })
  }

  override get title() {
    return translateKey('mail.mail_search_results') + this.rows.list.countText
  }

  override get searches(): ActionMenuEntry[] {
    return [
      { title: translateKey('mail.mail_search'), action: () => void this.searchMails() },
      {
        title: translateKey('mail.attachment_search'),
        action: () => void this.searchAttachments(),
      },
    ]
  }

  /**
   * The given scheme waits for both loads, and is kept under its query kind before it is searched
   * for.
   */
  protected override async load() {
    await Promise.all([this.rows.load(), super.load()])
    if (!this.scheme) return
    this.search.keepScheme(MAILS, this.scheme)
    this.searchByConditions(this.scheme)
  }

  protected override restart() {
    return this.rows.list.restart()
  }

  async searchMails() {
    const scheme = await this.askForConditions(MAILS, 'module.mail')
    if (scheme) this.searchByConditions(scheme)
  }

  /**
   * The scheme travels with the route, as this page lists only mails.
   */
  private async searchAttachments() {
    const scheme = await this.askForConditions(ATTACHMENTS, 'common.attachment_file')
    if (scheme) await pages.push('/mail/search_attachment', scheme)
  }
}
