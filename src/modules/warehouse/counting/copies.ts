// Copies of the stock. A stocktake is made of each.
import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { defineModule, type ModuleDefinition } from '@/bills/definition'
import { BillListPage } from '@/bills/list/bill-list-page'
import { BillRows } from '@/bills/list/bill-rows'
import { isLive } from '@/bills/model/standing'
import { deviceNumber } from '@/forms/layouts/form-layout'
import type { PageRequest } from '@/ui/lists/paged-rows'
import { runOperation } from '@/ui/overlay/run-operation'
import { openNewBill } from '../../common/new-bill'
import { countedGoods } from './index'

class CopyListPage extends BillListPage {
  override get menuSections() {
    return []
  }

  protected override createFilters() {
    return []
  }

  /**
   * The device number is the one condition that goes along with the paging request, since
   * createFilters offers none to add.
   */
  protected override queryBillList(request: PageRequest<JsonMap>) {
    return this.loadRows('check/check-list', { device: deviceNumber() }, request)
  }
}

const DELETION = 'check/delete-copy'

/**
 * The base class decides about deletion and names the rows. Here the path is exchanged, and a row
 * has to be live before the base class is asked at all.
 */
class CopyRows extends BillRows {
  override readonly picture = undefined
  protected override readonly deletableStatus = '3'

  /** Copies have no trash. */
  protected override mayDelete(row: JsonMap) {
    // A row that isn't live is refused at once, whatever its status, so the order saves asking the
    // base class.
    return isLive(row) && super.mayDelete(row)
  }

  /**
   * Sends the id as a list of one, waits for the outcome and then tells the list. Row 7 goes out
   * as `data: [7]`; `removed` is true after a success, and the same value goes back to the caller.
   */
  override async removeRow(row: JsonMap) {
    const id = this.idOf(row)
    debugLog(`deleteData -- ${DELETION}`)
    const isDone = await runOperation(() => this.session.postForResult(DELETION, { data: [id] }), {
      done: translateKey('common.delete_success'),
      failed: translateKey('common.delete_failed'),
      unanswered: translateKey('common.may_be_done'),
    })
    // Also after a failure: its answer may have been lost.
    this.onRowsChanged([id], { removed: isDone })
    return isDone
  }
}

const copies = defineModule({
  module_id: 1,
  module_name: 'checkCopy',
  title: 'warehouse.copy_library_management',
  fields: { id: 'checkid', bill_no: '', auto_no: '' },
  rights: { edit: 0 },
  add_right: undefined,
  routes: {
    list: '/warehouse/counting/manager/list',
    view: '/warehouse/counting/manager/view',
    quick_search: '',
    search_result: '',
  },
  query_kind: 0,
  audit_type: 0,
  log_catalog_id: 0,
  loadBoxes: async () => [],
  isWholeInLists: true,
  showsHiddenParts: 'everywhere',
  listPage: CopyListPage,
  rows: CopyRows,
  actions: [
    {
      title: 'warehouse.generate_inventory',
      icon: 'edit',
      inAnyState: true,
      // The chosen copy becomes the source of a new stocktake: for copy 7 the bill opens with
      // `ids: [7]`, read by import kind 636106.
      run: ({ id }) =>
        openNewBill(moduleIds.counting, { source: { importKind: 636106, ids: [id] } }),
    },
  ],
})

/** They consist of goods alone. */
export default {
  ...copies,
  blocks: {
    product: {
      ...countedGoods,
      caption: 'warehouse.copy_library_products',
      keyField: 'propertyid',
      choices: { filestatus: ['common.false', 'common.true'] },
    },
  },
} satisfies ModuleDefinition
