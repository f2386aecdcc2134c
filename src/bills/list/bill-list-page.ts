import type { Component } from 'vue'
import type { JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { localizeServerText, translateKey, withVerb } from '@/core/translations'
import { deviceNumber } from '@/forms/layouts/form-layout'
import { showConfirmDialog } from '@/ui/dialogs'
import type { PageRequest } from '@/ui/lists/paged-rows'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showInfoToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { isInBox, loadListBoxes } from '../model/list-boxes'
import { pathOf, type RecordKind } from '../model/module'
import { getOrCreateModuleModel, type ModuleModel } from '../model/module-model'
import { addRightOf } from '../model/record-kinds'
import { BillEditRouteArgs, BillSearchRouteArgs, type BillListRouteArgs } from '../model/route-args'
import { openPageOf } from '../open-page'
import { hasUserRight } from '../rights'
import { buildTaskMenu } from '../actions/task-menu'
import { createBillRows, type BillRows, type BillRowsOptions, type ListedModule } from './bill-rows'
import { BoxFilter } from './box-filter'
import { BoxMenu } from './box-menu'
import { DateRangeFilter, type ListFilter } from '@/ui/filter-bar/list-filter'
import { OperatorFilter } from './operator-filter'
import { SortFilterMenu, type SortMenuRow, type SortMenuSection } from './sort-filter-menu'

type Query = Pick<PageRequest<JsonMap>, 'index' | 'size' | 'askedAt'> &
  Partial<PageRequest<JsonMap>>

/** The records of a module. What a module does otherwise, its own page class overrides. */
export class BillListPage extends Page {
  /** The tabs below the title. */
  filters: readonly ListFilter[] = []
  readonly sort: SortFilterMenu
  /** Where a list asks that was opened for a warning. */
  protected readonly warningPath: string = 'workspace/get-warning'
  protected boxes: BoxMenu | undefined
  protected readonly session = currentSession()
  private loadedRows: BillRows | undefined

  constructor(
    readonly module: ListedModule,
    protected readonly options: BillListRouteArgs['options'] = {},
  ) {
    super()
    this.sort = new SortFilterMenu({
      listKey: module.module_name,
      idField: module.fields.id,
      dateField: module.fields.create_time,
      // The order would tell what the values don't.
      fields: () =>
        this.rows.model.listForm.definitions.filter(
          ({ dataKey }) => !module.isSecret?.(dataKey, {}),
        ),
    })
  }

  /** Only once the page is loaded. */
  get rows() {
    if (!this.loadedRows) throw new Error('the module is not loaded')
    return this.loadedRows
  }

  get title() {
    const { warning } = this.options
    return localizeServerText(warning?.label ?? '') || translateKey(this.module.title)
  }

  /** It shows what a warning counts, which nothing else limits. */
  get isWarning() {
    return !!this.options.warning
  }

  /** In place of rows, where it isn't the usual word. */
  get emptyText(): string | undefined {
    return undefined
  }

  /** Draws the rows in another way than lists do. */
  get grid(): Component | undefined {
    return undefined
  }

  /** What the menu in the title bar offers. */
  get menuSections(): readonly SortMenuSection[] {
    return this.sort.sections
  }

  protected override async load() {
    const model = await getOrCreateModuleModel(this.module, this.session)
    const filters = this.isWarning ? [] : this.createFilters(model)
    // Whoever was sent to a box is to see all that it holds.
    const defaults = this.options.boxType ? [] : filters.map((filter) => filter.restore())
    await Promise.all([this.sort.restore(), ...defaults])
    this.loadedRows = this.createRows(model, {
      query: (request) => this.queryBillList(request),
      belongs: (row) => this.belongs(row),
      box: () => this.boxes?.current,
    })
    this.filters = filters
    // The answer is on its way while the page is drawn.
    if (!this.closed) void this.loadedRows.list.loadMore()
  }

  /** Whether a record as it is now belongs to what the list shows; undefined: only the server knows. */
  protected belongs(row: JsonMap): boolean | undefined {
    const { boxes, isWarning, module } = this
    if (isWarning) return undefined
    // Folders of another kind may hold what was deleted.
    return !boxes || isInBox(boxes.current, module, row)
  }

  protected createRows(model: ModuleModel, options: BillRowsOptions): BillRows {
    return createBillRows(model, options, this.module)
  }

  protected createFilters({ boxes }: ModuleModel): ListFilter[] {
    const { module_id, list_id = module_id } = this.module
    this.boxes = new BoxMenu(boxes, {
      preferenceKey: this.session.preferenceKey(module_id, 'box_select'),
      boxType: this.options.boxType,
      loadChildren: ({ box_id }) => loadListBoxes(this.session, module_id, box_id),
    })
    return [
      new DateRangeFilter(list_id, () => !!this.sort.dateField),
      ...(boxes.length ? [new BoxFilter(this.boxes)] : []),
      new OperatorFilter(list_id, { everybody: true }),
    ]
  }

  /** What the list asks for beside its page. */
  protected buildListQuery(askedAt: Date): JsonMap {
    const { module_id, list_id = module_id } = this.module
    const filters = this.filters.map((filter) => filter.toQuery(askedAt))
    // The server is told of the box also where there is none to choose.
    const box = this.boxes && { box_id: null }
    const list = { module_id: list_id, device: deviceNumber(), ...box }
    return Object.assign(list, ...filters, this.sort.toQuery())
  }

  protected queryBillList(
    request: Query,
    query = this.isWarning
      ? { id: this.options.warning?.id }
      : this.buildListQuery(request.askedAt),
  ): Promise<JsonMap[]> {
    const { module } = this
    const path = this.isWarning ? this.warningPath : pathOf(module, module.listPath)
    return this.loadRows(path, query, request)
  }

  protected async loadRows(
    path: string,
    query: JsonMap,
    { index, size, signal, pageCounts }: Query,
  ) {
    const data = { ...query, page_size: size, page_index: index }
    return this.session.loadDataList(path, { data, signal, pageCounts })
  }

  /** After another choice of what to show. */
  async reload() {
    await this.rows.list.restart()
  }

  async applySortChoice(row: SortMenuRow) {
    const { askedAt } = this.rows.list
    const before = JSON.stringify(this.buildListQuery(askedAt))
    row.choose()
    if (JSON.stringify(this.buildListQuery(askedAt)) !== before) await this.reload()
  }

  openQuickSearch() {
    return openPageOf(
      this.module,
      'quick_search',
      new BillSearchRouteArgs({ listBelow: this.rows }),
    )
  }

  /** Whether the user may make new records here. */
  get canAdd() {
    return this.additions.length > 0
  }

  /** The kinds of records that he may make; undefined stands for the only one. */
  private get additions() {
    const { module } = this
    const all: readonly (RecordKind | undefined)[] = module.kinds ?? [undefined]
    const offered = all.filter((kind) => !kind || kind.title)
    return module.routes.edit ? offered.filter((kind) => this.mayAdd(addRightOf(module, kind))) : []
  }

  protected mayAdd(right: number | undefined) {
    return hasUserRight(right)
  }

  /** What the add button offers. */
  buildListAddMenu(): ActionMenuEntry[] {
    const entries: ActionMenuEntry[] = this.additions.map((kind) => ({
      title: withVerb(kind?.title ?? 'common.add', translateKey(this.module.title)),
      icon: 'add',
      action: () => void this.openNewBillFromList(kind?.name),
    }))
    entries.push(...buildTaskMenu(this.rows.model, this.rows))
    if (this.mayClearRows) {
      const clear = () => this.clearAllRows()
      entries.push({
        ...menuEntry('common.clear_garbage', 'delete_forever', clear),
        dangerous: true,
      })
    }
    return entries
  }

  /** Whether the list shows the trash, and the user may empty it. */
  protected get mayClearRows() {
    const showsTrash = this.boxes?.current?.box_type === 'bmGarbage'
    return showsTrash && hasUserRight(this.rows.model.garbage_right)
  }

  private async openNewBillFromList(kind?: string) {
    const beginning = await this.beginNewBill()
    if (!beginning) return
    const args = new BillEditRouteArgs(-1, this.rows, { kind, ...beginning })
    await openPageOf(this.module, 'edit', args)
  }

  /** What a new record begins with besides its kind; undefined if the user thinks better of it. */
  protected async beginNewBill(): Promise<BillEditRouteArgs['options'] | undefined> {
    return {}
  }

  /** Deletes for good all that the trash holds, as far as the filters show it. */
  async clearAllRows() {
    const { list } = this.rows
    if (!list.rows.length) return showInfoToast(translateKey('common.clear_no_data'))
    const ids = await waitForResult(() => this.listAllIds())
    if (!ids) return
    if (ids.length) {
      const question = translateKey('common.clear_confirm', ids.length)
      if ((await showConfirmDialog(question)) !== 'yes') return
      await runOperation(() => this.rows.deleteForGood(ids), {
        waiting: translateKey('common.clear_garbage'),
        done: translateKey('common.delete_success'),
        failed: translateKey('common.delete_failed'),
        unanswered: translateKey('common.may_be_done'),
      })
    } else showInfoToast(translateKey('common.clear_no_data'))
    // Also after a failure: its answer may have been lost.
    void list.refresh()
  }

  private async listAllIds() {
    const { list } = this.rows
    const { askedAt } = list
    // The user may go on to another box meanwhile.
    const query = this.buildListQuery(askedAt)
    const ids = new Set<number>()
    let rows: JsonMap[]
    let index = 1
    let before: number
    do {
      before = ids.size
      rows = await this.queryBillList({ index, size: list.pageSize, askedAt }, query)
      for (const row of rows) ids.add(Number(list.rowKey(row)))
      index += 1
    } while (rows.length === list.pageSize && ids.size > before)
    return [...ids]
  }
}
