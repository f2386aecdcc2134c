import { isJsonMap, listMaps, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { defineModule } from '@/bills/definition'
import { BillRows } from '@/bills/list/bill-rows'
import { goodsPictures } from '@/bills/model/block-kind'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { ModuleForms } from '@/forms/structures/module-forms'
import { showWarningToast } from '@/ui/overlay'
import { StockListPage } from './stock-list-page'

/** The form of the movements, where the server names none. */
const MOVEMENTS = 637161

/** The server may tell nothing of what belongs to an article: its pictures and movements are there all the same. */
class StockForms extends ModuleForms {
  override async loadFormStructure() {
    await super.loadFormStructure()
    const sub = isJsonMap(this.structure?.sub) ? this.structure.sub : {}
    const movements = listMaps(sub.fix_form).find(({ name }) => name === 'product')
    const parts = [
      { name: 'pictures' },
      // A bill can move an article more than once: its id doesn't tell these movements apart.
      { name: 'product', form_id: MOVEMENTS, ...movements, id_field_name: 'movement' },
    ]
    this.structure = { ...this.structure, sub: { ...sub, fix_form: parts } }
  }
}

class StockRows extends BillRows {
  /** It changes only by bills. */
  override rowActions() {
    return []
  }
}

/** Each movement names the bill that it comes from. */
async function openRowSourceBill({ moduleid, billid }: JsonMap) {
  if (!(Number(moduleid) > 0)) return
  const handler = getPermittedModuleHandler(Number(moduleid))
  if (handler) await handler.openRecord(Number(billid))
  else showWarningToast(translateKey('warehouse.to_be_developed'))
}

/** What lies in the warehouses. It is only looked at. */
export default defineModule({
  module_id: moduleIds.stock,
  module_name: 'storage',
  title: 'warehouse.in_stock',
  fields: { bill_no: 'storageno', auto_no: '' },
  rights: { edit: 637101, edit_audited: 637114, edit_unaudited: 637115 },
  add_right: undefined,
  routes: {
    list: '/warehouse/inventory/list',
    view: '/warehouse/inventory/view',
    quick_search: '',
    search_result: '',
  },
  query_kind: 637101,
  audit_type: 0,
  log_catalog_id: 0,
  loadBoxes: async () => [],
  createForms: () => new StockForms(moduleIds.stock, 'storage'),
  isWholeInLists: true,
  listPage: StockListPage,
  rows: StockRows,
  blocks: {
    pictures: {
      ...goodsPictures,
      caption: 'warehouse.inventory_detailed',
      query: (block) => goodsPictures.query?.(block, block.bill.head?.data) ?? {},
    },
    product: {
      type: 'rows',
      path: '/detail',
      caption: 'warehouse.inventory_details',
      query: ({ bill }) => ({ pipeid: bill.id, ViewStorage: '0' }),
      openRecord: openRowSourceBill,
    },
  },
})
