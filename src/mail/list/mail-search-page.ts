import { isJsonMap, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { askForConditions } from '@/bills/search/condition-panel'
import { QueryScheme } from '@/bills/search/query-scheme'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import type { QuickSearchField, SearchChip } from '@/ui/search-boxes/field-search'
import { MailRows, type MailQuery } from './mail-rows'

const MODULE = 200
const MAILS = 20001
const ATTACHMENTS = 20002

/** The mails that contain a text, or that meet the conditions of a search form. */
export class MailSearchPage extends Page {
  readonly rows = new MailRows(() => this.query)
  fields: readonly QuickSearchField[] = []
  /** What is searched for; undefined: nothing yet. */
  query: MailQuery | undefined
  /** The conditions, to be read; empty for a text. */
  conditions: readonly string[] = []
  /** Conditions take the place of a text, which the search box then forgets. */
  boxNumber = 0
  private readonly session = currentSession()
  /** The search forms as the user has left them. */
  private readonly schemes = new Map<number, QueryScheme>()

  constructor(private readonly scheme?: QueryScheme) {
    super()
  }

  get title() {
    const { row_count } = this.rows.list.pageCounts
    return translateKey('mail.mail_search_results') + (row_count ? ` (${row_count})` : '')
  }

  get searches(): ActionMenuEntry[] {
    return [
      { title: translateKey('mail.mail_search'), action: () => void this.searchMails() },
      {
        title: translateKey('mail.attachment_search'),
        action: () => void this.searchAttachments(),
      },
    ]
  }

  protected override async load() {
    await Promise.all([this.rows.load(), this.loadQuickSearchFields()])
    if (this.scheme) this.searchByConditions(this.scheme)
  }

  /** A text can be searched without them. */
  private async loadQuickSearchFields() {
    const data = { module_id: MODULE, query_kind: MAILS }
    const rows = await this.session.loadDataList('query/quick-fields', { data }).catch(debugLog)
    this.fields = (rows ?? []).filter(isJsonMap).map((row) => ({
      id: Number(row.id ?? 0),
      name: textOf(row.field_name),
      caption: textOf(row.field_caption),
    }))
  }

  searchByText(chips: readonly SearchChip[]) {
    const data = chips.map(({ field, text: value }) => ({ id: field?.id ?? null, value }))
    const isByField = chips.some(({ field }) => field)
    this.conditions = []
    this.run(
      chips[0] && {
        path: 'mail/quick-query',
        data: {
          module_id: MODULE,
          query_kind: MAILS,
          ...(isByField ? { data } : { value: chips[0].text }),
        },
        withoutLastId: true,
      },
    )
  }

  async searchMails() {
    const scheme = await this.askForConditions(MAILS, 'mail.mail_search')
    if (scheme) this.searchByConditions(scheme)
  }

  private async searchAttachments() {
    const scheme = await this.askForConditions(ATTACHMENTS, 'mail.attachment_search')
    if (scheme) await pages.push('/mail/search_attachment', scheme)
  }

  private askForConditions(query_kind: number, title: string) {
    return askForConditions(translateKey(title), async () => {
      const scheme =
        this.schemes.get(query_kind) ??
        (await QueryScheme.load(this.session, { module_id: MODULE, query_kind }))
      this.schemes.set(query_kind, scheme)
      return scheme
    })
  }

  private searchByConditions(scheme: QueryScheme) {
    this.conditions = scheme.summary
    this.boxNumber += 1
    this.run({ path: 'mail/query', data: scheme.buildQuery() })
  }

  private run(query: MailQuery | undefined) {
    this.query = query
    void this.rows.list.restart()
  }
}
