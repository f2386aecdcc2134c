import { textOf, type JsonMap } from '@/core/json'
import { onceFor } from '@/core/once'
import { currentSession } from '@/core/session'
import { localizeServerText } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { PagedRows } from '@/ui/lists/paged-rows'
import { waitForResult } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import SourceRowsSheet from '../import/SourceRowsSheet.vue'
import type { CustomTaskRouteArgs, RecordListener, RowsChange } from '../model/route-args'
import { countTags, standingTags } from '../model/standing'
import { productActions } from '../block-types/rows/block-rows'
import { productThumbnailUrl } from '../product-images/product-thumbnail'
import { loadTaskCards, type TaskCards } from './task-cards'

interface TaskBill {
  head: JsonMap
  products: readonly JsonMap[]
}

/** The bills of a task. The user chooses one of them, with all of its goods or with some, and makes a new bill from it. */
export class CustomTaskPage extends Page implements RecordListener {
  readonly list: PagedRows<JsonMap>
  /** The chosen bill; empty: none. */
  billId = ''
  productIds: readonly string[] = []
  /** All of its goods are chosen. */
  private isWhole = true
  private loadedCards: TaskCards | undefined
  private readonly session = currentSession()
  /** What was asked for once. */
  private readonly bills = new Map<string, Promise<TaskBill>>()

  constructor(private readonly args: CustomTaskRouteArgs) {
    super()
    this.list = new PagedRows<JsonMap>({
      rowKey: (row) => this.billIdOf(row),
      query: async ({ index, size, signal, pageCounts }) => {
        if (index === 1) {
          // The chosen bill may not come again, nor all goods of the others.
          this.choose('')
          this.bills.clear()
        }
        const data = {
          ...this.taskKey,
          date_field: 'createtime',
          date_range: ['', ''],
          page_size: size,
          page_index: index,
        }
        const path = `${this.task.module_name}/task-batch`
        return this.session.loadDataList(path, { data, signal, pageCounts })
      },
      open: (row) => this.openCustomTaskBill(row),
    })
  }

  get task() {
    return this.args.task
  }

  get cards() {
    if (!this.loadedCards) throw new Error('the forms of the task are not loaded')
    return this.loadedCards
  }

  protected override async load() {
    this.loadedCards = await loadTaskCards(this.task)
  }

  get title() {
    return localizeServerText(this.task.task_name)
  }

  /** What can be made of the chosen bill. */
  get actions() {
    const { billId: id, isWhole } = this
    const record = this.list.rows.find((row) => this.isChosen(row))
    const productIds = isWhole ? [] : this.productIds
    return record ? this.args.actionsFor({ id, record, productIds, opener: this }) : []
  }

  /** What has been made doesn't wait any more. */
  onRecordSaved(id: number, values: JsonMap) {
    this.args.opener?.onRecordSaved(id, values)
    void this.list.refresh()
  }

  onRowsChanged(ids: readonly number[], change: RowsChange) {
    this.args.opener?.onRowsChanged(ids, change)
  }

  isChosen(row: JsonMap) {
    return !!this.billId && this.billIdOf(row) === this.billId
  }

  /** The user's own list shows its bills as the lists of modules do. */
  get picture() {
    return this.task.task_type === 1 ? { initials: true, counted: true } : undefined
  }

  /** Those of the user's own list also say where they stand. */
  tagsOf(row: JsonMap) {
    return [
      ...(this.task.task_type === 1 ? standingTags(row) : []),
      ...countTags(this.isChosen(row) ? this.productIds.length : 0),
    ]
  }

  /** Chooses a bill with all of its goods, in the place of any other. */
  async checkCustomTaskBill(row: JsonMap, isChecked: boolean) {
    const id = isChecked ? this.billIdOf(row) : ''
    // Its box is ticked already. After a failure only a bill that was chosen loses its tick.
    this.choose(id)
    this.list.openedKey = id || undefined
    if (!id) return
    const bill = await this.loadCustomTaskBill(id)
    // The answers may come in another order than the taps.
    if (this.billId === id) this.choose(bill ? id : '', bill?.products.map(keyOf))
  }

  /** Shows what a bill holds, to choose among its goods. */
  private async openCustomTaskBill(row: JsonMap) {
    const id = this.billIdOf(row)
    const bill = id ? await this.loadCustomTaskBill(id) : undefined
    if (!bill || this.closed) return
    const products = new PagedRows<JsonMap>({
      rowKey: keyOf,
      pageSize: Infinity,
      isFixed: true,
      query: async () => bill.products,
      ...(this.task.task_type === 1 && { rowActions: productActions }),
    })
    for (const productId of this.isChosen(row) ? this.productIds : []) {
      products.selection.toggleRow(productId)
    }
    const { record: records, products: rows } = this.cards
    const selection = { isByRow: true, records, rows }
    const props = { title: this.title, selection, record: bill.head, list: products }
    const chosen = await showBottomSheetPanel<string[]>(SourceRowsSheet, props, { height: '90%' })
    if (!chosen) return
    // A bill without goods is chosen as it is.
    const isWhole = chosen.length === bill.products.length
    const isTaken = isWhole || chosen.length > 0
    // Who takes nothing of a bill has only looked at it: another one stays chosen.
    if (!isTaken && !this.isChosen(row)) return
    this.choose(isTaken ? id : '', chosen)
    this.isWhole = isWhole
  }

  private billIdOf(row: JsonMap) {
    return textOf(row[this.task.bill_id_name])
  }

  private choose(billId: string, productIds: readonly string[] = []) {
    this.billId = billId
    this.productIds = productIds
    this.isWhole = true
  }

  /** The user waits for it, so a second tap does nothing. After a failure the next time asks again. */
  private loadCustomTaskBill(id: string) {
    return waitForResult(() => onceFor(this.bills, id, () => this.fetchBill(id)))
  }

  private async fetchBill(bill_id: string): Promise<TaskBill> {
    const { module_name, hasProducts } = this.task
    const data = { ...this.taskKey, bill_id }
    const [head, products] = await Promise.all([
      this.session.loadData(`${module_name}/task-get`, { data }),
      hasProducts ? this.session.loadDataList(`${module_name}/task-product`, { data }) : [],
    ])
    return {
      head: head ?? {},
      products: products.map((product) => ({
        ...product,
        __product_image_url: productThumbnailUrl(product),
      })),
    }
  }

  /** Names the task to the server. */
  private get taskKey() {
    return { fix: this.task.task_type, task_id: this.task.task_id }
  }
}

/** Some servers number goods that wait by where they come from. */
const keyOf = ({ id, taskproductid, contractproductid }: JsonMap) =>
  textOf(id ?? taskproductid ?? contractproductid)
