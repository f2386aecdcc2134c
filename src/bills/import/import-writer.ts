import { toRaw } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { valuesOfRow, type ImportFieldValue } from '@/formulas/page'
import { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import { productThumbnailUrl } from '../product-images/product-thumbnail'
import { broughtAlong, takeOutBroughtAlong } from './brought-along'
import { newGuid, newMasterGuid } from './definitions'
import type { ImportDetail, ImportSource } from '../model/import-scheme'
import { isChangedSince } from '../rules/import-writing'
import { parseDesktopAttachmentFile } from './imported-file'
import { checkImportRowAgainstTable, findFormerRow, foundAgain, tellClash } from './row-check'
import { hasFormerGoods, idUnder, keyOfRow, type ImportNode, type ImportTable } from './source-rows'

/** Under which guids the rows of one table have come in, by their keys where they come from. */
class ImportedGuids {
  private readonly byId = new Map<string, string>()
  private readonly byCustomId = new Map<string, string>()

  add(source: JsonMap, { bill_id_name, custom_id_name }: ImportDetail, guid: string) {
    const id = idUnder(source, bill_id_name)
    const customId = idUnder(source, custom_id_name)
    if (id) this.byId.set(id, guid || id)
    if (customId) this.byCustomId.set(customId, guid || customId)
  }

  /** That of the record which a row of the table below belongs to. */
  find(masterId: string, { linksByCustomId }: ImportDetail) {
    return (linksByCustomId ? this.byCustomId : this.byId).get(masterId)
  }
}

/** A record that an import has filled. */
export interface ImportedRecord {
  table: ImportTable
  row: RecordRowModel
  source: JsonMap
  detail: ImportDetail
  /** It has come in as a new one, and was not there before. */
  isAdded: boolean
}

/** Puts the rows of an import into a bill, all in one go. */
export class ImportWriter {
  /** What formulas have to hear of. */
  readonly values: ImportFieldValue[] = []
  readonly records: ImportedRecord[] = []
  /** What the user has to know: why rows were left out, or none came, and what he should check. */
  readonly notes: string[] = []
  /** The guids of the rows and files that have come beside goods, with their keys where they come from. */
  readonly beside = new Map<string, string>()
  /** What is known of the goods besides. */
  private readonly goods: JsonMap | undefined
  /** What the record held when the import began. */
  private readonly before: JsonMap
  private readonly held = new Set<FormField>()

  constructor(
    /** The record that the first table fills: the bill itself, or a row that is there already. */
    private readonly record: RecordRowModel,
    /** The row that new rows of the first table belong to; missing: they belong to the bill. */
    private readonly parent?: RecordRowModel,
    { goods, before }: Pick<ImportSource, 'goods' | 'before'> = {},
  ) {
    this.goods = goods
    this.before = { ...(before ?? record.data) }
  }

  /** These stay like what the user changes from now on, also if formulas would fill them anew. */
  keep(bill: Bill, fields: readonly FormField[]) {
    for (const field of fields) {
      this.held.add(field)
      const fieldName = field.definition.dataKey
      this.values.push({ block: bill, row: this.record, fieldName, isKept: true })
    }
  }

  /** With what the user has changed since the import began, and the keys of what he has chosen. */
  get keptFields() {
    return this.record.fields
      .filter((field) => this.held.has(field) || isChangedSince(this.before, field))
      .flatMap((field) => [field, ...field.keyFields])
  }

  /** `owners`: what has come into the table above. */
  write(node: ImportNode, owners?: ImportedGuids) {
    const { table, below, detail } = node
    // Perhaps other bills have all of them already.
    const isAboutGoods = owners && table instanceof BillBlock && table.kind.goods && !table.above
    if (!node.rows.length && (node.isApart || isAboutGoods)) {
      this.notes.push(translateKey('common.import_nothing', detail.import_desc))
    }
    const guids = new ImportedGuids()
    if (table instanceof Bill) {
      this.fillRecord(node, this.record, guids)
    } else if (table.type.fileKind) {
      this.addFiles(node, table, owners)
    } else if (table.isCard && table.above) {
      this.fillCardsBelow(node, table, guids, owners)
    } else {
      const [card] = table.isCard ? table.table.rows.values() : []
      const record = table.table.rows.get(this.record.recordId) === this.record ? this.record : card
      if (record) this.fillRecord(node, record, guids)
      else this.appendImportedRows(node, table, guids, owners)
    }
    for (const child of below) this.write(child, child.isApart ? undefined : guids)
  }

  /** Whoever takes some more rows of the same record has its files already. */
  private addFiles({ rows, detail }: ImportNode, block: BillBlock, owners?: ImportedGuids) {
    for (const row of rows) {
      const owner = owners
        ? owners.find(idUnder(row, detail.master_id_name), detail)
        : textOf(this.parent?.data.recguid)
      // What it belongs to has not come.
      if (block.above && !owner) continue
      const file = parseDesktopAttachmentFile(row, block)
      if (block.above) file.rec_guid = owner
      const known = block.filesOf({ recguid: file.rec_guid }).find((one) => file.isSameAs(one))
      if (!known) block.files.push(file)
      if (owners && block.above) broughtAlong.add(file)
      else if (owners) this.beside.set(file.key, keyOfRow(detail, row))
    }
  }

  /** There is room for one row only. */
  private fillRecord(node: ImportNode, record: RecordRowModel, guids: ImportedGuids) {
    const { detail, table, mappings, rows, isKept } = node
    const guid = table instanceof Bill ? '' : textOf(record.data.recguid)
    for (const row of rows) guids.add(row, detail, guid)
    const [source] = rows
    if (!source || isKept) return
    this.records.push({ table, row: record, source, detail, isAdded: false })
    if (table instanceof BillBlock) this.compareWithOthers(node, table, record)
    // What follows from the first values keeps none of the others out.
    const kept = record === this.record ? this.keptFields : []
    const filled = new Map<FormField, unknown>()
    for (const child of node.below) takeOutBroughtAlong(child.table, record)
    for (const { source: name, target, fixed } of keysFirst(mappings)) {
      const field = record.findFormField(target)
      if (!field || name === newGuid || name === newMasterGuid || kept.includes(field)) continue
      field.setFormFieldValue(fixed ?? source[name])
      filled.set(field, field.value)
      this.values.push({ block: table, row: record, fieldName: target })
    }
    // What follows from the one value takes the place of none of the others.
    for (const [field, value] of filled) {
      if (value !== undefined && field.value !== value) field.setFormFieldValue(value)
    }
    record.findKeysOfImported([...filled.keys()])
    if (table instanceof BillBlock && table.kind.goods) {
      record.data.__product_image_url = pictureOfImported(node, source, record.data)
    }
  }

  /** The user learns that another row has the same. Without the rest his choice would stand beside the former goods. */
  private compareWithOthers(
    { detail, mappings, rows: [source = {}] }: ImportNode,
    block: BillBlock,
    record: RecordRowModel,
  ) {
    const owner = block.ownerOf(record)?.data
    const findOthers = () =>
      [...block.table.rows.values()]
        .filter(({ data }) => block.belongsTo(data, owner))
        .map((row) => (row === record ? undefined : row.data))
    const clash = checkImportRowAgainstTable(mappings, source, block.fields, findOthers)
    if (clash) this.notes.push(tellClash(clash, { block, detail, rowNumber: 1 }))
  }

  /** Each row of the part above has a card of its own. */
  private fillCardsBelow(
    node: ImportNode,
    block: BillBlock,
    guids: ImportedGuids,
    owners: ImportedGuids | undefined,
  ) {
    const rowsAbove = rowsByGuid(block.above)
    for (const source of node.rows) {
      const guid = owners?.find(idUnder(source, node.detail.master_id_name), node.detail)
      const owner = guid && rowsAbove.get(guid)
      const card = owner && block.openCard(owner)
      if (card) this.fillRecord({ ...node, rows: [source] }, card, guids)
    }
  }

  private appendImportedRows(
    node: ImportNode,
    block: BillBlock,
    guids: ImportedGuids,
    owners: ImportedGuids | undefined,
  ) {
    const { detail, mappings } = node
    const rows = block.isCard ? node.rows.slice(0, 1) : node.rows
    const { masterKey } = block.kind
    // Whatever a record has come from, it belongs to this bill now.
    const ofBill = masterKey && { [masterKey.toLowerCase()]: block.billId }
    const parent = owners ? undefined : this.parent
    const isOwned =
      owners && (!!block.above || mappings.some(({ source }) => source === newMasterGuid))
    // Each new row is held against them: raw ones are read fastest.
    const records = block.recordsOf(parent?.data).map((record) => toRaw(record))
    const rowsAbove = rowsByGuid(owners && block.above)
    const { fields } = block
    let repeated = 0
    for (const [index, source] of rows.entries()) {
      const masterId = idUnder(source, detail.master_id_name)
      const owner = owners?.find(masterId, detail)
      if (isOwned && masterId && owner === undefined) continue
      const former = owners && findFormerRow(block, mappings, source)
      // Otherwise it can just as well have come with goods that stay.
      if (former && !hasFormerGoods(block.bill)) {
        foundAgain.add(former)
        this.beside.set(textOf(former.recguid), keyOfRow(detail, source))
        continue
      }
      const rowAbove = owner ? rowsAbove.get(owner) : undefined
      // Others of the part above may well have the same below them.
      const findSiblings = () =>
        rowAbove ? records.filter((record) => block.belongsTo(record, rowAbove.data)) : records
      const clash = checkImportRowAgainstTable(mappings, source, fields, findSiblings)
      if (clash) {
        this.notes.push(tellClash(clash, { block, detail, rowNumber: index + 1 }))
        continue
      }
      const values = applyImportFieldMappings(node, source, owner)
      const goods = block.kind.goods && this.goods
      const row = block.addRecord({ ...values, ...ofBill, ...goods }, parent ?? rowAbove)
      if (!row) continue
      if (former) repeated += 1
      const guid = textOf(row.data.recguid)
      guids.add(source, detail, guid)
      if (owners && block.above) broughtAlong.add(row)
      else if (owners && !block.kind.goods && !block.isCard) {
        this.beside.set(guid, keyOfRow(detail, source))
      }
      records.push(toRaw(row.data))
      this.records.push({ table: block, row, source, detail, isAdded: true })
      this.values.push(...valuesOfRow(block, row))
      // What it lacks can follow from what the user has written in the bill before.
      const isLacking = ({ dataKey }: FieldDefinition) => row.data[dataKey] === undefined
      for (const { dataKey: fieldName } of this.held.size ? fields.filter(isLacking) : []) {
        this.values.push({ block, row, fieldName, isCalculated: true })
      }
    }
    if (repeated && block.isShownInEdit)
      this.notes.push(translateKey('common.import_there', detail.import_desc, repeated))
  }
}

const rowsByGuid = (block: BillBlock | undefined) =>
  new Map([...(block?.table.rows.values() ?? [])].map((row) => [textOf(row.data.recguid), row]))

/** What follows from a name asks whose it is: "_custname" comes before "custname". */
const keysFirst = (mappings: ImportNode['mappings']) =>
  mappings.toSorted((a, b) => Number(isKey(b)) - Number(isKey(a)))

const isKey = ({ target }: ImportNode['mappings'][number]) => /^_[^_]/.test(target)

function applyImportFieldMappings(node: ImportNode, source: JsonMap, owner = '') {
  const values: JsonMap = {}
  for (const { source: name, target, fixed } of node.mappings) {
    const guid = name === newGuid ? newDatedGuid() : owner
    const isGuid = name === newGuid || name === newMasterGuid
    values[target] = fixed ?? (isGuid ? guid : source[name])
  }
  return { ...values, __product_image_url: pictureOfImported(node, source, values) }
}

function pictureOfImported({ table, detail }: ImportNode, source: JsonMap, values: JsonMap) {
  const goods = table instanceof BillBlock ? table.kind.goods : undefined
  const { productspecid, recguid, ...pictured } = goods?.importedPicture?.(source, detail) ?? values
  const specid = productspecid ?? pictured.specid
  return productThumbnailUrl({ ...pictured, specid, specguid: recguid })
}
