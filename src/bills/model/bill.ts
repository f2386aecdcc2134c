import { markRaw, shallowReactive } from 'vue'
import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { onceFor } from '@/core/once'
import { currentSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey, localizeServerText } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { SECRET_TEXT, type TextRewriter } from '@/forms/display/shown-field'
import type { FormContent, RecordRowModel } from '@/forms/record/record-row-model'
import { nextDetailRowId, RowModels } from '@/forms/record/row-models'
import type { FormulaBlock, FormulaHead } from '@/formulas/page'
import type { BillFile } from '../attachments/bill-file'
import type { FileDirectory } from '../attachments/file-directory'
import { billForms, customTableBlock, rowForms } from './custom-parts/kinds'
import { linkKinds, toLinkParts } from './custom-parts/linked-data'
import { goodsPictures, isVisible, type BlockKind } from './block-kind'
import { pathOf } from './module'
import type { ModuleModel } from './module-model'
import { TableForms, type TableOrigin } from './table-forms'

/** A part of a record: its products, its sums, its files. */
export class BillBlock extends Model implements FormulaBlock {
  readonly name: string
  /** The field of its records that holds their key, in lower case. */
  readonly keyField: string
  readonly catalog_id: number
  readonly forms: TableForms
  readonly isShownInView: boolean
  readonly isShownInEdit: boolean
  /** What belongs to each of its records. */
  readonly childBlocks: readonly BillBlock[]
  /** Those of its records, where these are goods. They stand beside the fields of a record, and have no tab. */
  readonly pictures: BillBlock | undefined
  readonly table: RowModels
  /** Fields that don't show, in lower case. */
  hiddenFields: readonly string[]
  /** What was loaded and added, in a part that consists of files; and what the next save removes. */
  readonly files: BillFile[] = shallowReactive([])
  readonly directories: FileDirectory[] = shallowReactive([])
  /** The record that a page edits right now. */
  currentRowModel: RecordRowModel | undefined
  /** By what they asked for. */
  private readonly loads = markRaw(new Map<string, Promise<void>>())

  constructor(
    readonly bill: Bill,
    readonly kind: BlockKind,
    /** What the server says of it. */
    readonly entry: JsonMap,
    readonly origin: TableOrigin = 'fixed',
    /** The part to whose records its own belong; missing where they belong to the bill. */
    readonly above?: BillBlock,
  ) {
    super()
    const { customize_form, customize_table, id_field_name, edit_visible, detail_visible } = entry
    this.name = textOf(entry.name ?? customize_form ?? customize_table)
    this.keyField = textOf(id_field_name).toLowerCase() || (kind.keyField ?? 'id')
    this.catalog_id = kind.catalog_id ?? Number(entry.catalog_id ?? 0)
    this.forms = new TableForms(entry, bill.session, origin)
    this.hiddenFields = kind.hiddenFields ?? []
    // Some pages show their goods and files whatever the server says.
    const isAlwaysThere = origin === 'fixed' && !above && (kind.goods || isOfFiles(kind))
    const shown = isAlwaysThere ? bill.model.module.showsHiddenParts : undefined
    this.isShownInView =
      !kind.takeFromRecord && (shown === 'everywhere' || isVisible(detail_visible))
    this.isShownInEdit = !kind.isOnlyToView && (!!shown || isVisible(edit_visible))
    this.table = new RowModels(this.forms.ids.edit, () => this.formContent, this.keyField)
    // What belongs to a product names that one, and not the product that it is itself.
    if (kind.goods && kind.masterKey !== 'productid') {
      this.pictures = new BillBlock(bill, goodsPictures, picturesEntry, 'fixed', this)
    }
    this.childBlocks = [
      ...buildBlocks(bill, entry, kind.blocks, this),
      ...(this.pictures ? [this.pictures] : []),
    ]
  }

  get caption() {
    const { kind, entry } = this
    if (kind.caption) return translateKey(kind.caption)
    const { caption, form_desc, customize_table } = entry
    const own = textOf(caption) || textOf(form_desc) || textOf(customize_table)
    return localizeServerText(own) || translateKey(fallbackCaptions[kind.look] ?? '')
  }

  /** What one of its records is called, and the part itself where records are read. */
  get caption_detail() {
    const { caption_detail, form_desc } = this.entry
    const own = this.kind.caption ? '' : textOf(caption_detail) || textOf(form_desc)
    return localizeServerText(own) || this.caption
  }

  get blockReferenceKey() {
    return this.kind.formulaKey ?? ''
  }

  get billId() {
    return this.bill.id
  }

  get fields() {
    return this.forms.edit.definitions
  }

  get link() {
    return this.kind.link
  }

  /** What a bill brings in stands in the record of what it costs, but has forms of its own: those of a part without records. */
  get incomeForms() {
    const income = this.bill.blocks.find(({ kind }) => kind.look === 'layout')
    return this.kind.look === 'cost' ? income?.forms : undefined
  }

  /** Its rows have the fields of the edit form, which are all that there are. */
  private get formContent(): FormContent {
    const { forms, kind, bill, isSecret, incomeForms } = this
    const { definitions, layout } = forms.edit
    return {
      definitions: kind.fields ?? definitions,
      layout: (incomeForms?.edit.layout ?? layout)?.fields,
      moduleId: bill.model.module.module_id,
      isSecret,
    }
  }

  private readonly isSecret = (fieldName: string) => !!this.kind.isSecret?.(fieldName, this.bill)

  /** Shows what the numbers of some fields stand for, and changes other texts as its kind says. */
  readonly rewrite: TextRewriter = (text, fieldName, data) => {
    if (this.isSecret(fieldName)) return SECRET_TEXT
    const { choices, rewrite } = this.kind
    const captions = choices?.[fieldName]
    if (captions) return translateKey(captions[Number(data[fieldName])] ?? '')
    return rewrite ? rewrite(text, fieldName, data, this) : text
  }

  /** Whether it is only shown, also where the record is edited. */
  get isReadOnly() {
    return textOf(this.entry.is_readonly) === '1' || !!this.kind.isLocked?.(this.bill)
  }

  /** Where the bill may be edited. A company grants it for each table that it has added. */
  get mayAddRecords() {
    return !this.kind.isSummary && this.isGranted('add')
  }

  get mayDeleteRecords() {
    return this.isGranted('delete')
  }

  /** Whether it holds one record and no list of them. */
  get isCard() {
    return this.kind.look === 'card' || this.kind.look === 'cost'
  }

  /** Such a part stands beside the fields of a record that is edited, and has no tab. */
  get isOfProductPictures() {
    return this.kind.look === 'product_pictures'
  }

  /** Whether there is something to save. */
  get isModified(): boolean {
    return (
      this.table.isModified ||
      this.files.some(({ editState }) => ['added', 'changed', 'removed'].includes(editState)) ||
      this.directories.some((directory) => directory.isModified) ||
      this.childBlocks.some((block) => block.isModified)
    )
  }

  /** Those of its records that the next save sends, with those that belong to them. */
  get modifiedRows(): RecordRowModel[] {
    const own = [...this.table.rows.values()].filter((row) => this.isToSave(row))
    return [...own, ...this.childBlocks.flatMap(({ modifiedRows }) => modifiedRows)]
  }

  /**
   * Whether the next save sends a record. That of a card goes along with the new one that it belongs to, as it shows, also
   * if the user finds nothing to change in it.
   */
  isToSave(row: RecordRowModel) {
    if (row.isModified) return true
    const owner = this.above ? this.ownerOf(row) : this.bill.head
    return this.isCard && row.isNew && !!owner?.isNew && this.isFilled(row)
  }

  /** Keys alone say nothing. */
  private isFilled({ data }: RecordRowModel) {
    const keys = [this.keyField, this.link?.field]
    return Object.entries(data).some(
      ([name, value]) => textOf(value) && !keys.includes(name) && !name.endsWith('guid'),
    )
  }

  /** Its records as they are now, or those that belong to one of the part above. */
  recordsOf(parent?: JsonMap): JsonMap[] {
    const records = [...this.table.rows.values()].map(({ data }) => data)
    return records.filter((record) => this.belongsTo(record, parent))
  }

  /** Whether a record is one of those that belong to a record of the part above; without that one all are. */
  belongsTo(record: JsonMap, parent?: JsonMap) {
    const { link } = this.kind
    if (!parent || !link) return true
    return equalsIgnoringCase(textOf(record[link.field]), textOf(parent[link.parentField]))
  }

  /** The record of the part above that one of its own belongs to. */
  ownerOf({ data }: RecordRowModel) {
    const owners = [...(this.above?.table.rows.values() ?? [])]
    return this.link && owners.find((owner) => this.belongsTo(data, owner.data))
  }

  /** Its files as they are now, or those that belong to a record of the part above. */
  filesOf(parent?: JsonMap) {
    return this.files.filter((file) => isThere(file, parent))
  }

  directoriesOf(parent?: JsonMap) {
    return this.directories.filter((directory) => isThere(directory, parent))
  }

  /** Whether the user has put in something that belongs to a record of the part above. */
  hasAdditionsTo(parent: JsonMap) {
    const isAdded = ({ editState }: BillFile) => editState === 'added'
    const isOwn = (row: RecordRowModel) => row.isModified && this.belongsTo(row.data, parent)
    return (
      (!!this.link && [...this.table.rows.values()].some(isOwn)) ||
      this.filesOf(parent).some(isAdded)
    )
  }

  /** Puts in a new record, below one of the part above where it belongs to one. */
  addRecord(values: JsonMap = {}, parent?: RecordRowModel) {
    const { link } = this.kind
    const owner = link && parent && { [link.field]: parent.data[link.parentField] }
    const recguid = textOf(values.recguid) || newDatedGuid()
    const row = this.table.putRowFromMap({ ...values, recguid, ...owner }, { isNew: true })
    if (parent) row?.attachRowToOwner(parent)
    return row
  }

  /** Puts in what another record holds. Nothing is filled in or worked out anew in it. */
  addCopy(values: JsonMap, parent?: RecordRowModel) {
    const row = this.addRecord(values, parent)
    if (row) row.isCopy = true
    return row
  }

  /** Takes records out with all that belongs to them. */
  removeRecords(...ids: readonly number[]) {
    for (const id of ids) {
      const row = this.table.rows.get(id)
      for (const block of row ? this.childBlocks : []) block.forgetRecordsOf(row?.data)
    }
    this.table.removeListRow(...ids)
  }

  /** Drops what belongs to a record of the part above: the server deletes it with that one. */
  forgetRecordsOf(parent: JsonMap = {}) {
    const { link } = this.kind
    if (link && parent[link.parentField]) {
      const ids = this.recordsOf(parent).map((record) => Number(record[this.keyField]))
      this.removeRecords(...ids)
      for (const id of ids) this.table.removedRows.delete(id)
    }
    const guid = textOf(parent.recguid)
    const others = this.files.filter(({ rec_guid }) => !guid || rec_guid !== guid)
    if (others.length < this.files.length) this.files.splice(0, Infinity, ...others)
  }

  /** The record of a part that has only one. It begins as a new one where the server has none yet. */
  openCard(parent?: RecordRowModel) {
    const { link } = this.kind
    const { rows } = this.table
    const guid = link && parent && textOf(parent.data[link.parentField])
    const known = [...rows.values()].find(
      ({ data }) => !link || !guid || textOf(data[link.field]) === guid,
    )
    const keys = { recguid: newDatedGuid(), ...(link && guid && { [link.field]: guid }) }
    return known ?? this.table.getOrCreateRowModel(nextDetailRowId(rows.keys()), keys)
  }

  /** Gets its records, or those of one of the part above, once. After a failure the next call tries again. */
  load(parent?: JsonMap) {
    const data = this.buildQuery(parent)
    return onceFor(this.loads, JSON.stringify(data), () => this.fetchRecords(data))
  }

  /** Gets all its records: those that belong to records of the part above come one by one otherwise. */
  async loadRows(): Promise<void> {
    const { above, forms } = this
    if (!above) return this.load()
    await above.loadRows()
    const owners = [...above.table.rows.values()].filter(({ isNew }) => !isNew)
    await Promise.all([forms.load(), ...owners.map(({ data }) => this.load(data))])
  }

  /** Whether it has its records, or those of a record of the part above. */
  get isLoaded() {
    return this.loads.size > 0
  }

  /** Gets its records anew, and with them the record itself, which sums them up: unless somebody writes in it. */
  async reload(parent?: JsonMap) {
    this.loads.clear()
    await Promise.all([this.load(parent), this.bill.isEdited || this.bill.load()])
  }

  private isGranted(button: 'add' | 'delete') {
    const { buttons } = this.entry
    if (this.isReadOnly || this.kind.keepsRows?.(this.bill)) return false
    return this.origin !== 'customTable' || (isJsonMap(buttons) && buttons[button] === true)
  }

  private buildQuery(parent?: JsonMap) {
    const { id, model } = this.bill
    return this.kind.query?.(this, parent) ?? { bill_id: id, module_id: model.module.module_id }
  }

  private async fetchRecords(data: JsonMap) {
    const { bill, kind, table } = this
    if (!kind.path) return
    const path = kind.path.replace(/^\//, `${bill.model.module.module_name}/`)
    const kindsOfNewRows = bill.isEdited && kind.additions?.dictionary
    const [answer] = await Promise.all([
      bill.id > 0 ? bill.session.loadDataList(path, { data, signal: bill.signal }) : undefined,
      this.forms.load(),
      kindsOfNewRows && dictionaryCache().loadDictionary(kindsOfNewRows),
    ])
    const { isOwn = () => true } = kind
    if (!answer) return
    const records = answer.map(withPlainGuids).filter((record) => isOwn(record, bill))
    // What the user has put in meanwhile stays, and so does what belongs to other records.
    const isAddition = this.loads.size > 1 || table.isModified
    if (isAddition) for (const record of records) table.putRowFromMap(record)
    else table.loadRows(records)
  }
}

const isOfFiles = ({ look }: BlockKind) => look === 'files' || look === 'pictures'

/** Some servers fill up the guids by which records belong together with blanks. */
const withPlainGuids = (record: JsonMap): JsonMap =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name,
      typeof value === 'string' && /guid$/i.test(name) ? value.trim() : value,
    ]),
  )

function isThere({ editState, rec_guid }: BillFile | FileDirectory, parent?: JsonMap) {
  const guid = textOf(parent?.recguid)
  return !['removed', 'dropped'].includes(editState) && (!guid || rec_guid === guid)
}

/** Those parts with all that lies below them. */
export const withBlocksBelow = (blocks: readonly BillBlock[]): BillBlock[] =>
  blocks.flatMap((block) => [block, ...withBlocksBelow(block.childBlocks)])

const picturesEntry = { name: 'module_product_image', edit_visible: '0', detail_visible: '0' }

const fallbackCaptions: Partial<Record<BlockKind['look'], string>> = {
  files: 'common.attachment_file',
  pictures: 'common.attachment_image',
}

/** One record of a module with all its parts, to look at or to edit. */
export class Bill extends Model implements FormulaHead {
  readonly table: RowModels
  readonly blocks: readonly BillBlock[]
  readonly forms: TableForms
  /** The server no longer has it. */
  isGone = false
  isEdited = false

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

  async load() {
    const record = this.id > 0 ? await this.fetchRecord() : undefined
    this.isGone = !record
    if (!record) throw new Error(translateKey('common.bill_not_exist'))
    this.table.loadRows([record])
  }

  /** The record as the server has it now; undefined for one that is gone. */
  async fetchRecord() {
    const { module } = this.model
    const { recordQuery, fields } = module
    const data = { ...(recordQuery?.(this.id) ?? { bill_id: this.id }), ...this.query }
    const path = pathOf(module, 'get')
    const options = { data, signal: this.signal }
    const records = module.isOneOfSeveral
      ? await this.session.loadDataList(path, options)
      : [await this.session.loadData(path, options)]
    // Some servers answer for it without a record, others with one that holds nothing.
    const found = records.find((record) => Number(record?.[fields.id]) === this.id)
    return found && withPlainGuids(found)
  }

  /** Gets the record with the rows of all the parts that can be edited, or of some; a new one begins without any. */
  async loadForEditing(names?: readonly string[]) {
    this.isEdited = true
    const parts = this.blocks.filter(({ name, isShownInEdit }) =>
      names ? names.includes(name) : isShownInEdit,
    )
    const record =
      this.id > 0 ? (this.head ?? this.load()) : this.table.getOrCreateRowModel(this.id)
    await Promise.all([record, ...parts.map((block) => block.load())])
    await Promise.all(parts.map((block) => block.kind.takeFromRecord?.(block)))
  }
}

/**
 * The parts below a form, in the server's order: those that it has itself, then those of which nobody needs to tell, then
 * those that the company has added.
 */
function buildBlocks(
  bill: Bill,
  form: JsonMap,
  kinds: Readonly<Record<string, BlockKind>> = {},
  above?: BillBlock,
) {
  const build = (entry: JsonMap, origin: TableOrigin, kind: BlockKind | undefined) =>
    kind ? [new BillBlock(bill, kind, entry, origin, above)] : []
  const forms = above ? { ...rowForms, ...above.kind.additionalForms } : billForms
  const buildCustomForm = (entry: JsonMap): BillBlock[] => {
    const name = textOf(entry.customize_form)
    if (name === 'data_link') {
      return toLinkParts(entry, bill.model.module.module_id).flatMap(buildCustomForm)
    }
    const link = linkKinds[name]
    return link ? build(entry, 'link', link) : build(entry, 'customForm', forms[name])
  }
  const buildCustomTable = (entry: JsonMap) => build(entry, 'customTable', customTableBlock(entry))
  const { fix_form, ...added } = isJsonMap(form.sub) ? form.sub : {}
  // Only below another part its name counts in any letter case.
  const nameOf = ({ name }: JsonMap) => (above ? textOf(name).toLowerCase() : textOf(name))
  const kindOfAnyName = Object.values(kinds).find(({ isOfAnyName }) => isOfAnyName)
  const named = listMaps(fix_form)
  const implied = Object.entries(kinds).flatMap(([name, { isImplied }]) =>
    isImplied && !named.some((entry) => nameOf(entry) === name) ? { name } : [],
  )
  const addedBlocks = Object.entries(added).flatMap(([key, entries]) => {
    if (key === 'customize_table') return listMaps(entries).flatMap(buildCustomTable)
    return key === 'customize_form' ? listMaps(entries).flatMap(buildCustomForm) : []
  })
  return [
    ...[...named, ...implied].flatMap((entry) =>
      build(entry, 'fixed', kinds[nameOf(entry)] ?? kindOfAnyName),
    ),
    ...addedBlocks.filter(({ kind }) => kind.isFixed),
    ...addedBlocks.filter(({ kind }) => !kind.isFixed),
  ]
}
