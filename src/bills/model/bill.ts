import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession, type UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { FormContent } from '@/forms/record-row/record-row-model'
import { RowModels } from '@/forms/record-row/row-models'
import type { BlockKind } from './block-kind'
import type { ModuleModel } from './module-model'

/** The form ids of a table, by the use that they have. */
interface TableForms {
  list: number
  edit: number
  detail: number
  detailView: number
}

/** A part of a record: its products, its sums, its files. */
export class BillBlock extends Model {
  readonly name: string
  readonly caption: string
  /** What one of its records is called. */
  readonly caption_detail: string
  readonly catalog_id: number
  readonly formIds: TableForms
  readonly isShownInView: boolean
  readonly isShownInEdit: boolean
  readonly childBlocks: BillBlock[] = []
  readonly table: RowModels
  state: 'none' | 'running' | 'done' | 'failed' = 'none'
  error = ''

  constructor(
    readonly bill: Bill,
    readonly kind: BlockKind,
    /** What the server says of it. */
    readonly entry: JsonMap,
  ) {
    super()
    this.name = textOf(entry.name)
    this.caption = textOf(entry.caption)
    this.caption_detail = textOf(entry.caption_detail) || this.caption
    this.catalog_id = Number(entry.catalog_id ?? 0)
    this.formIds = readFormIds(entry)
    this.isShownInView = ['', '1'].includes(textOf(entry.detail_visible))
    this.isShownInEdit = ['', '1'].includes(textOf(entry.edit_visible))
    const key = textOf(entry.id_field_name).toLowerCase() || 'id'
    this.table = new RowModels(this.formIds.edit, () => this.contentOf(this.formIds.edit), key)
  }

  /** Gets its records, once. */
  async load() {
    if (this.state === 'running' || this.state === 'done') return
    this.state = 'running'
    try {
      const { path } = this.kind
      this.table.loadRows(path ? await this.bill.loadBlockRows(path) : [])
      this.state = 'done'
    } catch (error) {
      this.error = error instanceof Error ? error.message : String(error)
      this.state = 'failed'
    }
  }

  private contentOf(formId: number): FormContent {
    const { definitions, layout } = this.bill.model.form(formId)
    return { definitions, layout: layout?.fields }
  }
}

/** One record of a module with all its parts, to look at or to edit. */
export class Bill extends Model {
  readonly table: RowModels
  readonly blocks: BillBlock[]
  readonly formIds: TableForms

  constructor(
    readonly model: ModuleModel,
    /** Below 1 for a new one. */
    public id: number,
    private readonly session: UserSession = currentSession(),
  ) {
    super()
    const { module, structure } = model
    this.formIds = readFormIds(structure)
    this.table = new RowModels(
      this.formIds.edit,
      () => {
        const { definitions, layout } = model.form(this.formIds.edit)
        return { definitions, layout: layout?.fields }
      },
      module.fields.id,
    )
    this.blocks = listFixForms(structure).flatMap((entry) => {
      const kind = module.blocks[textOf(entry.name)]
      return kind ? [new BillBlock(this, kind, entry)] : []
    })
  }

  /** The record itself. */
  get head() {
    return this.table.rows.get(this.id)
  }

  get billNo() {
    return textOf(this.head?.data[this.model.module.fields.bill_no])
  }

  async load() {
    const { module_name } = this.model.module
    const data = { bill_id: this.id }
    const record = await this.session.getPostData(`${module_name}/get`, { data })
    if (!record) throw new Error(translateKey('common.bill_not_exist'))
    this.table.loadRows([record])
  }

  async loadBlockRows(path: string) {
    const data = { bill_id: this.id, module_id: this.model.module.module_id }
    const rows = await this.session.loadDataList(path, { data })
    return rows.filter(isJsonMap)
  }
}

function readFormIds({ form_id, form_id_edit, form_id_detail, form_id_detail_view }: JsonMap) {
  const [list = 0, edit = 0, detail = 0, detailView = 0] = [
    form_id,
    form_id_edit,
    form_id_detail,
    form_id_detail_view,
  ].map((id) => Number(id ?? 0))
  return { list, edit, detail, detailView }
}

function listFixForms({ sub }: JsonMap) {
  const forms = isJsonMap(sub) ? sub.fix_form : undefined
  return Array.isArray(forms) ? forms.filter(isJsonMap) : []
}

