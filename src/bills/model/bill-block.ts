import { markRaw, shallowReactive } from 'vue'
import { isJsonMap, isTrue, textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { onceFor } from '@/core/once'
import { equalsIgnoringCase } from '@/core/text'
import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey, localizeServerText } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { SECRET_TEXT, type TextRewriter } from '@/forms/display/shown-field'
import type { FormContent, RecordRowModel } from '@/forms/record/record-row-model'
import { nextDetailRowId, RowModels } from '@/forms/record/row-models'
import type { FormulaBlock } from '@/formulas/page'
import type { BillFile } from './bill-file'
import type { FileDirectory } from './file-directory'
import type { Bill } from './bill'
import { goodsPictures, isVisible, type BlockKind } from './block-kind'
import { findBlockType } from './block-type'
import { withPlainGuids } from './plain-guids'
import { TableForms, type TableOrigin } from './table-forms'

const picturesEntry = { name: 'module_product_image', edit_visible: '0', detail_visible: '0' }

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
  childBlocks: readonly BillBlock[] = []
  /** Those of its records, where these are goods. They stand beside the fields of a record, and have no tab. */
  readonly pictures: BillBlock | undefined
  readonly table: RowModels
  /** Fields that don't show, in lower case. */
  hiddenFields: readonly string[]
  /** What was loaded and added, in a part that consists of files; and what the next save removes. */
  readonly files: BillFile[] = shallowReactive([])
  readonly directories: FileDirectory[] = shallowReactive([])
  /** Whether the server has told its files, which may be none. */
  hasGotFiles = false
  /** The record that a page edits right now. */
  currentRowModel: RecordRowModel | undefined
  /** The requests for its records, by what they asked for. */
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
    const fieldPath = kind.fieldPath ?? `${bill.model.module.module_name}/field`
    this.forms = new TableForms(entry, bill.session, origin, fieldPath)
    this.hiddenFields = kind.hiddenFields ?? []
    // Some pages show their goods and files whatever the server says.
    const isAlwaysThere = origin === 'fixed' && !above && (kind.goods || this.type.fileKind)
    const shown = isAlwaysThere ? bill.model.module.showsHiddenParts : undefined
    this.isShownInView =
      !kind.takeFromRecord && (shown === 'everywhere' || isVisible(detail_visible))
    const isInEdit = !!shown || !!kind.isAlwaysEdited || isVisible(edit_visible)
    this.isShownInEdit = !kind.isOnlyToView && isInEdit
    this.table = new RowModels(this.forms.ids.edit, () => this.formContent, this.keyField)
    // The parts of a product name the product that they belong to, and not the one that they are.
    if (kind.goods && kind.masterKey !== 'productid') {
      this.pictures = new BillBlock(bill, goodsPictures, picturesEntry, 'fixed', this)
    }
  }

  get caption() {
    const { kind, entry } = this
    if (kind.caption) return translateKey(kind.caption)
    const { caption, form_desc, customize_table } = entry
    const own = textOf(caption) || textOf(form_desc) || textOf(customize_table)
    return localizeServerText(own) || translateKey(this.type.caption ?? '')
  }

  /** What one of its records is called, and the part itself where records are read. */
  get caption_detail() {
    const { entry, kind, origin } = this
    // What companies can add to a bill is described by its form, and all else by its caption.
    const isAddable = origin !== 'fixed' || kind.type === 'summary'
    const description = isAddable ? textOf(entry.form_desc) : ''
    const own = kind.caption ? '' : textOf(entry.caption_detail) || description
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

  get type() {
    return findBlockType(this.kind.type)
  }

  /** Its rows have the fields of the edit form, which are all that there are. */
  private get formContent(): FormContent {
    const { forms, kind, bill, isSecret, type } = this
    const { definitions, layout } = forms.edit
    return {
      definitions: kind.fields ?? definitions,
      layout: (type.findOtherForms?.(this)?.edit.layout ?? layout)?.fields,
      moduleId: bill.model.module.module_id,
      isSecret,
    }
  }

  private readonly isSecret = (fieldName: string) => !!this.kind.isSecret?.(fieldName, this.bill)

  /** Shows what the numbers of some fields stand for, and changes other texts as its kind says. */
  readonly rewrite: TextRewriter = (text, fieldName, data) => {
    if (this.isSecret(fieldName)) return SECRET_TEXT
    const { choices, rewrite } = this.kind
    const captions = text && choices?.[fieldName]
    if (captions) return translateKey(captions[Number(data[fieldName])] ?? '')
    return rewrite ? rewrite(text, fieldName, data, this) : text
  }

  /** Whether it is only shown, also where the record is edited. */
  get isReadOnly() {
    return isTrue(this.entry.is_readonly)
  }

  /** The same for what belongs to a row of the part above. What is new there has gone no further yet. */
  isLockedBelow(owner: RecordRowModel | undefined) {
    return !owner?.isNew && !!this.kind.isLocked?.(this.bill)
  }

  /** Where the bill may be edited. A company grants it for each table that it has added. */
  get mayAddRecords() {
    return this.isGranted('add')
  }

  get mayDeleteRecords() {
    return this.isGranted('delete')
  }

  /** Whether it holds one record and no list of them. */
  get isCard() {
    return !!this.type.isCard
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
    if (!this.isCard || !row.isNew) return false
    const owner = this.above ? this.ownerOf(row) : this.bill.head
    return !!owner?.isNew && this.isFilled(row)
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

  /** Its records as the server has them. */
  get storedRecords(): JsonMap[] {
    const { rows, removedRows } = this.table
    return [...rows.values(), ...removedRows.values()]
      .filter(({ isNew }) => !isNew)
      .map(({ data, loadedValues }) => ({ ...data, ...Object.fromEntries(loadedValues) }))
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

  /** By what its files know the record of the part above that they belong to. */
  guidOf(parent?: JsonMap) {
    return textOf(parent?.[this.above?.kind.guidField ?? 'recguid'])
  }

  /** Its files as they are now, or those that belong to a record of the part above. */
  filesOf(parent?: JsonMap) {
    const guid = this.guidOf(parent)
    return this.files.filter((file) => isThere(file, guid))
  }

  directoriesOf(parent?: JsonMap) {
    const guid = this.guidOf(parent)
    return this.directories.filter((directory) => isThere(directory, guid))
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
    const guid = this.guidOf(parent)
    if (!guid) return
    removeOwned(this.files, guid)
    removeOwned(this.directories, guid)
  }

  /** The record of a part that has only one. It begins as a new one where the server has none yet. */
  openCard(parent?: RecordRowModel) {
    const { link } = this.kind
    const { rows } = this.table
    const known = [...rows.values()].find(({ data }) => this.belongsTo(data, parent?.data))
    const owner = link && parent && { [link.field]: textOf(parent.data[link.parentField]) }
    const keys = { recguid: newDatedGuid(), ...owner }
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
    return this.origin !== 'customTable' || (isJsonMap(buttons) && isTrue(buttons[button]))
  }

  private buildQuery(parent?: JsonMap) {
    const { id, model } = this.bill
    return this.kind.query?.(this, parent) ?? { bill_id: id, module_id: model.module.module_id }
  }

  private async fetchRecords(data: JsonMap) {
    const { bill, kind, table, type } = this
    // Files come when somebody looks at them.
    if (!kind.path || type.loadFiles) return
    const path = kind.path.replace(/^\//, `${bill.model.module.module_name}/`)
    const kindsOfNewRows = bill.isEdited && kind.additions?.dictionary
    // The server has nothing of a new record, nor below one.
    const isNew = bill.id < 1 || Number(data.bill_id) < 1
    const [answer] = await Promise.all([
      isNew ? undefined : bill.session.loadDataList(path, { data, signal: bill.signal }),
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

function isThere({ editState, rec_guid }: BillFile | FileDirectory, guid: string) {
  return !['removed', 'dropped'].includes(editState) && (!guid || rec_guid === guid)
}

function removeOwned<Item extends Pick<BillFile, 'rec_guid'>>(items: Item[], guid: string) {
  const others = items.filter(({ rec_guid }) => rec_guid !== guid)
  if (others.length < items.length) items.splice(0, Infinity, ...others)
}

/** Those parts with all that lies below them. */
export const withBlocksBelow = (blocks: readonly BillBlock[]): BillBlock[] =>
  blocks.flatMap((block) => [block, ...withBlocksBelow(block.childBlocks)])
