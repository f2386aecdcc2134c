import { listMaps, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { scanCodeText } from '@/scan/open'
import { showInfoToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { openSelectionSheet } from '@/ui/sheets'
import { Bill, BillBlock } from '../model/bill'
import { ImportSourceRouteArgs, ProductSelectRouteArgs } from '../model/route-args'
import type { ImportDetail, ImportScheme } from './definitions'
import { idUnder, type ImportSource, type ImportTable } from './source-rows'

/** Tables of what products consist of. */
const partNames = ['parts', 'product_parts']

/** How the user tells which records an import takes. */
export type ChooseSource = (request: {
  scheme: ImportScheme
  detail: ImportDetail
  table: ImportTable
}) => Promise<ImportSource | undefined>

export const chooseSourceRows: ChooseSource = ({ scheme, detail }) =>
  pages.push<ImportSource>('/import/select', new ImportSourceRouteArgs(scheme, detail))

export const chooseProducts: ChooseSource = async ({ detail, table }) => {
  const isOfParts = table instanceof BillBlock && partNames.includes(table.name.toLowerCase())
  const args = new ProductSelectRouteArgs(detail.import_detail_id, isOfParts)
  const chosen = await pages.push<readonly JsonMap[]>('/product/Select', args)
  return chosen && toSource(detail, chosen)
}

export const scanProduct: ChooseSource = async ({ table }) => {
  const value = await scanCodeText()
  if (!value) return undefined
  const { session, model } = table instanceof Bill ? table : table.bill
  const data = { value, module_id: model.module.module_id }
  const answer = (await session.loadData('product/code', { data })) ?? {}
  const found = listMaps(answer.data)
  if (!found.length) showInfoToast(translateKey('public.no_such_product'))
  const columns = listMaps(answer.select_fields)
  const product = found.length > 1 ? await chooseProduct(found, columns) : found[0]
  return product && toGuidSource([product])
}

/** Several products can have the same code. */
const chooseProduct = (products: readonly JsonMap[], columns: readonly JsonMap[]) =>
  showPickRowSheet(products, columns, translateKey('common.select_product'))

/** Lets the user choose one of the rows that a code has found, by their names and what the server names besides. */
export async function showPickRowSheet<Row extends JsonMap>(
  rows: readonly Row[],
  columns: readonly JsonMap[],
  title: string,
) {
  const named = columns.map(({ field_name }) => textOf(field_name))
  const shown = ['code', 'specno', 'name', 'ename', ...named]
  const options = rows.map((row, index) => {
    const words = new Set(shown.map((name) => idUnder(row, name)).filter(Boolean))
    return { key: `${index}`, text: [...words].join(' ') }
  })
  const chosen = await openSelectionSheet(options, { title, searchable: true })
  return chosen && rows[Number(chosen.key)]
}

const toSource = ({ bill_id_name }: ImportDetail, rows: readonly JsonMap[]): ImportSource => ({
  ids: rows.map((row) => idUnder(row, bill_id_name)).filter(Boolean),
})

/** What a code or a field has found is known by its guid, whatever the import calls that. */
export const toGuidSource = (rows: readonly JsonMap[]): ImportSource => ({
  ids: rows.map(({ recguid }) => textOf(recguid)).filter(Boolean),
})
