import { listMaps, textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession, type UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { FormContent } from '@/forms/record/record-row-model'
import { RowModels } from '@/forms/record/row-models'
import type { FormulaHead } from '@/formulas/page'
import type { BillBlock } from './bill-block'
import { buildBlocks } from './build-blocks'
import { pathOf, type BillModule } from './module'
import type { ModuleModel } from './module-model'
import { withPlainGuids } from './plain-guids'
import { TableForms } from './table-forms'

interface RecordRequest {
  session?: UserSession | undefined
  /** What it says besides. */
  query?: JsonMap | undefined
  signal?: AbortSignal | undefined
}

/** One record of a module with all its parts, to look at or to edit. */
export class Bill extends Model implements FormulaHead {
  readonly table: RowModels
  readonly blocks: readonly BillBlock[]
  readonly forms: TableForms
  /** The server no longer has it. */
  isGone = false
  isEdited = false
  /** The id of the record that it was copied from. */
  copiedFrom: number | undefined

  constructor(
    readonly model: ModuleModel,
    /** Below 1 for a new one. */
    public id: number,
    readonly session: UserSession = currentSession(),
    /** What a request for it says besides. */
    readonly query: JsonMap = {},
    /** Aborted when nobody looks at it any more: what the server still says of it is no news. */
    readonly signal?: AbortSignal,
  ) {
    super()
    const { module, structure } = model
    this.forms = new TableForms(structure, session)
    this.table = new RowModels(this.forms.ids.edit, () => this.formContent, module.fields.id)
    this.blocks = buildBlocks(this, structure, module.blocks)
  }

  /** The record itself. */
  get head() {
    return this.table.rows.get(this.id)
  }

  get currentRowModel() {
    return this.head
  }

  get blockReferenceKey() {
    return this.model.module.formulaKey
  }

  get billId() {
    return this.id
  }

  get catalog_id() {
    const { module, structure } = this.model
    return module.catalog_id ?? Number(structure.catalog_id ?? 0)
  }

  get childBlocks() {
    return this.blocks
  }

  /** The part with its goods. */
  get goods() {
    return this.blocks.find(({ kind }) => kind.goods)
  }

  findBlock(name: string) {
    return this.blocks.find((block) => block.name === name)
  }

  get fields() {
    return this.forms.edit.definitions
  }

  private get formContent(): FormContent {
    const { definitions, layout } = this.forms.edit
    const { module_id: moduleId, isSecret } = this.model.module
    return { definitions, layout: layout?.fields, moduleId, isSecret }
  }

  get billNo() {
    return textOf(this.head?.data[this.model.module.fields.bill_no])
  }

  /** Whether there is something to save. */
  get isModified() {
    return this.table.isModified || this.blocks.some((block) => block.isModified)
  }

  /** What the next save sends: the record itself, and all that was changed of what belongs to it. */
  get recordsToSave() {
    const below = this.blocks.flatMap(({ modifiedRows }) => modifiedRows)
    return this.head ? [this.head, ...below] : below
  }

  async load() {
    const { module } = this.model
    // The list that it comes from has told all of it.
    if (this.head && module.isWholeInLists) return
    const record = this.id > 0 ? await fetchRecord(module, this.id, this) : undefined
    this.isGone = !record
    if (!record) throw new Error(module.goneText?.() ?? translateKey('common.bill_not_exist'))
    this.table.loadRows([record])
  }

  /** Gets the record with the rows of all the parts that can be edited, or of some; a new one begins without any. */
  async loadForEditing(names?: readonly string[]) {
    this.isEdited = true
    const parts = this.blocks.filter((block) =>
      names ? names.includes(block.name) : block.isShownInEdit || isNeeded(block),
    )
    const record =
      this.id > 0 ? (this.head ?? this.load()) : this.table.getOrCreateRowModel(this.id)
    await Promise.all([record, ...parts.map((block) => block.load())])
    await Promise.all(parts.map((block) => block.kind.takeFromRecord?.(block)))
  }
}

/** Goods and their sums for example: they change with the bill also where the company hides them. */
const isNeeded = ({ isCard, kind }: BillBlock) =>
  !kind.isOnlyToView && (!!kind.goods || (isCard && !!kind.rows?.follow))

/** A record as the server has it now; undefined for one that is gone. */
export async function fetchRecord(
  module: BillModule,
  id: number,
  { session = currentSession(), query, signal }: RecordRequest = {},
) {
  const data = { ...(module.recordQuery?.(id) ?? { bill_id: id }), ...query }
  const answer = await session.loadData(pathOf(module, 'get'), { data, signal })
  // Some servers answer without a record, or with one that holds nothing; others with all that belong together.
  const records = [answer, ...listMaps(answer?.data)]
  const found = records.find((record) => Number(record?.[module.fields.id]) === id)
  return found && withPlainGuids(found)
}
