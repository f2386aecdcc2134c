import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { once } from '@/core/once'
import type { UserSession } from '@/core/session'
import { formTypes } from '@/forms/layouts/form-layout'
import { formLayoutService } from '@/forms/layouts/layout-service'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { customFormIds } from '@/forms/structures/module-forms'

type FormUse = 'list' | 'edit' | 'detail' | 'detailView'

/**
 * Who made a table: the server itself, or the company, which adds tables and forms to a module, and links to what other
 * modules know.
 */
export type TableOrigin = 'fixed' | 'customTable' | 'customForm' | 'link'

const { own, customTable, customForm } = formTypes
const typeByOrigin: Record<TableOrigin, number> = {
  fixed: own,
  customTable,
  customForm,
  link: customForm,
}

/** How the records of a table look where they are used: which fields they have, and how these lie. */
export class TableForms {
  readonly ids: Readonly<Record<FormUse, number>>
  /** Under these the layouts are kept that everybody has. */
  private readonly everybodysIds: Readonly<Record<FormUse, number>>

  constructor(
    /** What the server says of the table. */
    private readonly entry: JsonMap,
    private readonly session: UserSession,
    private readonly origin: TableOrigin = 'fixed',
    /** Where the server tells the fields of this table alone. */
    private readonly fieldPath = '',
  ) {
    const customForms = origin === 'customForm' ? customFormIds(entry) : undefined
    this.ids = byUse(customForms?.map((form) => form.own) ?? readFormIds(entry, origin))
    this.everybodysIds = customForms ? byUse(customForms.map((form) => form.everybodys)) : this.ids
  }

  get list() {
    return this.find('list')
  }

  /** Without a layout of its own a form shows all its fields, and not only those that lists have room for. */
  get edit() {
    return this.find(this.ids.edit ? 'edit' : 'list')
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
    if (origin === 'fixed') await this.loadLackingFields().catch(debugLog)
    if (origin === 'customTable') await definitions.loadFields(ids.list, 'customize/fields', { id })
    if (origin !== 'link') return
    const { module_id } = this.entry
    await definitions.loadFields(ids.list, 'customize/link-fields', { id, module_id })
  }

  /** A module can leave out the fields of a part. Where the server has none, it is asked only once. */
  private readonly loadLackingFields = once(async () => {
    const { entry, ids, fieldPath: path, session } = this
    const table = { path, tableName: textOf(entry.name), formId: ids.list, editFormId: ids.edit }
    if (!this.list.definitions.length) await formDefinitions(session).loadTableForms(table)
    return true
  })

  private find(...uses: FormUse[]) {
    const ids = uses.map((use) => this.ids[use])
    const definitions = formDefinitions(this.session)
    const layouts = formLayoutService(this.session)
    const formTypeEx = typeByOrigin[this.origin]
    // Those of a form that a company has added are kept once, under its own number. Its tables are counted apart.
    const added = this.origin === 'customForm' ? Number(this.entry.id) : 0
    const fields = [...ids, this.ids.list, added]
      .map((id) => definitions.getCachedTableFields(id))
      .find((found) => found?.length)
    const layout = uses
      .map((use) => {
        const fallbackFormId = this.everybodysIds[use]
        return layouts.findFormLayout(this.ids[use], { formTypeEx, fallbackFormId })
      })
      .find((found) => found?.fields.length)
    return { definitions: fields ?? [], layout }
  }
}

function byUse([list = 0, edit = 0, detail = 0, detailView = 0]: readonly number[]) {
  return { list, edit, detail, detailView }
}

function readFormIds(entry: JsonMap, origin: TableOrigin) {
  // Links have no forms, and are counted apart from these.
  if (origin === 'link') return [-Number(entry.id)]
  if (origin === 'customTable') return [1, 2, 3, 4].map((n) => Number(entry.id) * 100 + n)
  const { form_id, form_id_edit, form_id_detail, form_id_detail_view } = entry
  return [form_id, form_id_edit, form_id_detail, form_id_detail_view].map((id) =>
    Number(textOf(id)),
  )
}
