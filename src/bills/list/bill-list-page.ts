import { isJsonMap, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { deviceNumber } from '@/forms/layouts/form-layout'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { BillViewRouteArgs } from '../model/route-args'
import type { ListBox } from '../model/list-boxes'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel, type ModuleModel } from '../model/module-model'

/** The records of a module. What a module does otherwise, its own page class overrides. */
export class BillListPage extends Page {
  readonly list: PagedRows<JsonMap>
  currentBox: ListBox | undefined
  protected readonly session = currentSession()
  private loadedModel: ModuleModel | undefined

  constructor(readonly module: BillModule) {
    super()
    this.list = new PagedRows<JsonMap>({
      rowKey: (row) => Number(row[module.fields.id] ?? 0),
      query: (request) => this.queryBillList(request),
      open: (row) => this.openListRow(row),
    })
  }

  /** Only once the page is loaded. */
  get model() {
    if (!this.loadedModel) throw new Error('the module is not loaded')
    return this.loadedModel
  }

  protected override async load() {
    this.loadedModel = await getOrCreateModuleModel(this.module, this.session)
    this.currentBox ??= this.loadedModel.boxes[0]
  }

  /** The server path of the list. */
  protected get queryPath() {
    return `${this.module.module_name}/query`
  }

  /** What the list asks for beside its page. */
  protected buildListQuery(): JsonMap {
    const { currentBox, module } = this
    return {
      module_id: module.module_id,
      date_field: module.fields.create_time,
      date_range: ['', ''],
      device: deviceNumber(),
      op_codes: [],
      box_id: currentBox?.box_type === 'bmOperator' ? 0 : currentBox?.box_id,
      sort: [{ field_name: module.fields.id, order: 1 }],
    }
  }

  protected async queryBillList({ index, size, signal, pageCounts }: PageRequest<JsonMap>) {
    const data = { ...this.buildListQuery(), page_size: size, page_index: index }
    const options = { data, signal, pageCounts }
    return (await this.session.loadDataList(this.queryPath, options)).filter(isJsonMap)
  }

  protected async openListRow(row: JsonMap) {
    const { routes, fields } = this.module
    await pages.push(routes.view, new BillViewRouteArgs(Number(row[fields.id] ?? 0)))
  }
}
