import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { formLayoutService } from '@/forms/layouts/layout-service'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { customFormIds } from '@/forms/structures/module-forms'

type FormUse = 'list' | 'edit' | 'detail' | 'detailView'

/**
 * Who made a table: the server itself, or the company, which adds tables and forms to a module, and links to what other
 * modules know.
 */
export type TableOrigin = 'fixed' | 'customTable' | 'customForm' | 'link'

/** As the server numbers them. */
const formTypes: Record<TableOrigin, number> = { fixed: 0, customTable: 2, customForm: 4, link: 4 }

/** How the records of a table look where they are used: which fields they have, and how these lie. */
export class TableForms {
  readonly ids: Readonly<Record<FormUse, number>>

  constructor(
    /** What the server says of the table. */
    private readonly entry: JsonMap,
    private readonly session: UserSession,
    private readonly origin: TableOrigin = 'fixed',
  ) {
    const [list = 0, edit = 0, detail = 0, detailView = 0] = readFormIds(entry, origin)
    this.ids = { list, edit, detail, detailView }
  }

  get list() {
    return this.find('list')
  }

  get edit() {
    return this.find('edit', 'list')
  }

  /** On a page where nobody edits it. Not every table has a form of its own for that. */
  get view() {
    return this.find('detailView', 'detail', 'edit', 'list')
  }

  /** Gets what doesn't come with the forms of the module. */
  async load() {
    const { ids, origin, session } = this
    const id = Number(this.entry.id)
    const definitions = formDefinitions(session)
    if (origin === 'customTable') await definitions.loadFields(ids.list, 'customize/fields', { id })
    if (origin !== 'link') return
    const { module_id } = this.entry
    await definitions.loadFields(ids.list, 'customize/link-fields', { id, module_id })
  }

  private find(...uses: FormUse[]) {
    const ids = uses.map((use) => this.ids[use])
    const definitions = formDefinitions(this.session)
    const layouts = formLayoutService(this.session)
    const formTypeEx = formTypes[this.origin]
    // The fields of what a company has added are kept once for all of its forms.
    const fields = [...ids, this.ids.list, Number(this.entry.id ?? 0)]
      .map((id) => definitions.getCachedTableFields(id))
      .find((found) => found?.length)
    const layout = ids
      .map((id) => layouts.findFormLayout(id, { formTypeEx }))
      .find((found) => found?.fields.length)
    return { definitions: fields ?? [], layout }
  }
}

function readFormIds(entry: JsonMap, origin: TableOrigin) {
  // Links have no forms, and are counted apart from these.
  if (origin === 'link') return [-Number(entry.id)]
  if (origin === 'customForm') return customFormIds(entry)
  if (origin === 'customTable') return [1, 2, 3, 4].map((n) => Number(entry.id) * 100 + n)
  const { form_id, form_id_edit, form_id_detail, form_id_detail_view } = entry
  return [form_id, form_id_edit, form_id_detail, form_id_detail_view].map((id) =>
    Number(textOf(id)),
  )
}
