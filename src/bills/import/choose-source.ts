/*
 * Asks the user which records an import is to take and answers with their ids, or with undefined
 * if nothing comes of it. The choice is made on the import's selection page, on the product page
 * or by scanning a code that the server looks up. If a code stands for several products, a sheet
 * lists them, with columns picked by what the rows hold. The product page names records by the id
 * field of the import, a scan by guid.
 */
import { defineAsyncComponent } from 'vue'
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { localizeServerText, translateKey } from '@/core/translations'
import { dictionaryKind } from '@/dict/dictionary-kinds'
import { scanCodeText } from '@/scan/open'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { showInfoToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import { ImportSourceRouteArgs, ProductSelectRouteArgs } from '../model/route-args'
import type { ImportDetail, ImportScheme, ImportSource } from '../model/import-scheme'
import { idUnder, type ImportTable } from './source-rows'

/** Tables of what products consist of. */
const partNames = ['parts', 'product_parts']

/** Room for a word of their captions. */
const COLUMN_WIDTH = 110

const PickRowSheet = defineAsyncComponent(() => import('./PickRowSheet.vue'))

export interface PickColumn {
  field: string
  title: string
  width: number
}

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
  // Undefined from the page is passed on. An empty list still becomes a source, with no ids.
  return chosen && toSource(detail, chosen)
}

export const scanProduct: ChooseSource = async ({ table }) => {
  const value = await scanCodeText()
  if (!value) return undefined
  const { session, model } = table instanceof Bill ? table : table.bill
  const data = { value, module_id: model.module.module_id }
  // An answer without content becomes an empty map and so gets as far as the message that there is
  // no such product.
  const answer = await waitForResult(
    async () => (await session.loadData('product/code', { data })) ?? {},
  )
  if (!answer) return undefined
  const found = listMaps(answer.data)
  if (!found.length) showInfoToast(translateKey('public.no_such_product'))
  const columns = listMaps(answer.select_fields)
  // One product is taken without asking. With none, `found[0]` is undefined, and so is the result.
  const product = found.length > 1 ? await chooseProduct(found, columns) : found[0]
  return product && toGuidSource([product])
}

/** Several products can have the same code. */
export const chooseProduct = (products: readonly JsonMap[], columns: readonly JsonMap[] = []) =>
  showPickRowSheet(products, columns, translateKey('common.select_product'))

/** Lets the user choose one of the rows that a code has found. `named`: the columns that the server asks for. */
export async function showPickRowSheet<Row extends JsonMap>(
  rows: readonly Row[],
  named: readonly JsonMap[],
  title: string,
) {
  const textsUnder = (name: string) => new Set(rows.map((row) => textOf(row[name])))
  const isTold = ({ field }: { field: string }) => [...textsUnder(field)].some(Boolean)
  const asked = named
    .map(({ field_name, field_caption }) => ({
      field: textOf(field_name).toLowerCase(),
      title: localizeServerText(textOf(field_caption)),
    }))
    .filter(isTold)
  const { columns: ofProducts = [] } = dictionaryKind('DictInputProduct')
  // If the server asks for filled columns, others have to tell the rows apart: names A, A, A make
  // a set of size 1 and are left out, A, A, B make 2 and stay. A field that the server names as
  // well is shown once, under the server's title.
  const columns = [
    // Most codes stand for one product.
    ...ofProducts
      .filter(isTold)
      .filter(({ field }) => !asked.length || textsUnder(field).size > 1)
      .filter(({ field }) => !asked.some((one) => one.field === field))
      .map(({ field, captionKey }) => ({ field, title: translateKey(captionKey) })),
    ...asked,
  ].map((column) => ({ ...column, width: COLUMN_WIDTH }))
  const props = { title, rows, columns }
  const chosen = await showBottomSheetPanel<number>(PickRowSheet, props, { height: '80%' })
  // The sheet answers with an index. 0 is the first row, so a test for truth would lose it.
  return chosen === undefined ? undefined : rows[chosen]
}

/**
 * Rows without a value in the id field are dropped, so there can be fewer ids than rows.
 */
const toSource = ({ bill_id_name }: ImportDetail, rows: readonly JsonMap[]): ImportSource => ({
  ids: rows.map((row) => idUnder(row, bill_id_name)).filter(Boolean),
})

/**
 * What a code or a field has found is known by its guid, whatever the import calls that. What has none counts as gone.
 */
export const toGuidSource = (rows: readonly JsonMap[]): ImportSource => ({
  ids: rows.map((row) => idUnder(row, 'recguid')),
})
