// What the server knows of a scanned code.
import { listMaps, textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { loadImportFields, loadImportInterface } from '@/bills/import/definitions'
import { loadSourceRows } from '@/bills/import/import-loader'
import { getMainTableNode, idUnder } from '@/bills/import/source-rows'
import type { ImportSource } from '@/bills/model/import-scheme'
import { warehouseKey } from '../places'

/** A place of a warehouse where the goods lie. */
export interface StockLocationRow {
  readonly warehouse: string
  readonly place: number
  readonly stock: number
  readonly unit: string
}

export interface ScanLookupResult {
  readonly code: string
  /** What they are called, as far as the answer tells. */
  readonly name: string
  /** What shows where the user has to choose among several with one code. */
  readonly article: JsonMap
  /** How many there are in the other bill; undefined: they come from none. */
  readonly quantity?: number
  /** What goods of a bill say that are such ones: their article, and how many pieces one has. */
  readonly values: JsonMap
  /** The other bill has nothing more to bring in. */
  readonly isUsedUp?: boolean
  readonly places: readonly StockLocationRow[]
  /** By which rows of a bill say that they come from there. */
  readonly sourceGuid: string
  /** What brings them into the bill: rows of another bill, or a product. */
  readonly importKind: number
  readonly source: ImportSource | { product: JsonMap }
}

/** Another bill from which goods can be scanned, as the company has set it up. */
export interface ScanImportConfig {
  readonly number: string
  readonly id: number
  readonly importKind: number
}

/** Undefined: the company has set up nothing for the number. */
export async function findScanImportConfig(
  session: UserSession,
  moduleName: string,
  number: string,
): Promise<ScanImportConfig | undefined> {
  const answer = await session.loadData(`${moduleName}/bill`, { data: { value: number } })
  const id = Number(answer?.id)
  return id ? { number, id, importKind: Number(answer?.importkind) } : undefined
}

/** All rows of the other bill that a code stands for. */
export async function lookUpScannedCode(
  session: UserSession,
  moduleName: string,
  { id, importKind }: ScanImportConfig,
  code: string,
): Promise<ScanLookupResult[]> {
  const data = { value: code, id }
  const rows = await session.loadDataList(`${moduleName}/code`, { data })
  return rows.map((row) => {
    const places = listMaps(row.locations)
    const { goodscode, specno } = places[0] ?? {}
    return {
      code,
      name: nameOf(goodscode, specno),
      article: { code: goodscode, specno },
      values: { goodscode, specno },
      quantity: Number(row.field_name_num) || 0,
      places: places.map(toPlace),
      sourceGuid: idUnder(row, 'source_guid'),
      importKind,
      source: { ids: [`${id}`], rowIds: [textOf(row.master_id)] },
    }
  })
}

/** What the import lets goods say of themselves; undefined: it has nothing to bring any more. */
export async function loadBroughtValues(
  session: UserSession,
  { importKind, source, sourceGuid }: ScanLookupResult,
): Promise<JsonMap | undefined> {
  const isProduct = 'product' in source
  const whole = await loadImportInterface(importKind)
  const detail = isProduct ? whole : whole && getMainTableNode(whole)
  if (!detail) return undefined
  const keys = isProduct ? [sourceGuid] : (source.rowIds ?? [])
  const [fields, [row]] = await Promise.all([
    loadImportFields(detail),
    loadSourceRows(session, detail, { field_name: detail.bill_id_name, keys }),
  ])
  return row && Object.fromEntries(fields.map((one) => [one.target, one.fixed ?? row[one.source]]))
}

/** How products are found by their codes and brought in, whatever bill they are for. */
export interface ProductWay {
  readonly module_id: number
  readonly importKind: number
}

/** Products that come from no other bill. */
export async function findProducts(
  session: UserSession,
  { module_id, importKind }: ProductWay,
  code: string,
): Promise<ScanLookupResult[]> {
  const answer = await session.loadData('product/code', { data: { value: code, module_id } })
  return listMaps(answer?.data).map((product) => ({
    code,
    name: nameOf(product.name ?? product.code, product.specno),
    article: product,
    values: { goodscode: product.code, specno: product.specno },
    places: [],
    sourceGuid: idUnder(product, 'recguid'),
    importKind,
    source: { product },
  }))
}

const nameOf = (...words: readonly unknown[]) =>
  [...new Set(words.map(textOf))].filter(Boolean).join(' ')

const toPlace = ({ instorageid, locationid, amount, stdunit }: JsonMap): StockLocationRow => ({
  warehouse: warehouseKey(instorageid),
  place: Number(locationid) || 0,
  stock: Number(amount) || 0,
  unit: textOf(stdunit),
})
