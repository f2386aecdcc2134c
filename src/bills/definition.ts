// Whoever has a module can build its records, and these need to know what their parts consist of.
import './block-types'
import type { BillEditPage } from './edit/bill-edit-page'
import type { BillListPage } from './list/bill-list-page'
import type { ListedModule } from './list/bill-rows'
import { attachment, image_info } from './model/block-kind'
import type { BillModule, ModuleFieldNames } from './model/module'
import type { BillSearchPage } from './search/bill-search-page'
import type { BillViewPage } from './view/bill-view-page'

/** A module with the pages that it has of its own, in place of those of all modules. */
export interface ModuleDefinition extends ListedModule {
  listPage?: typeof BillListPage
  searchPage?: typeof BillSearchPage
  viewPage?: typeof BillViewPage
  editPage?: typeof BillEditPage
}

type Defaulted =
  | 'audit_type'
  | 'quick_search_kind'
  | 'listPath'
  | 'log_catalog_id'
  | 'approval'
  | 'blocks'
  | 'formulaKey'
  | 'formulaKind'

/** A module with what most have in common. */
export function defineModule({
  hasPictures = true,
  ...module
}: Omit<ModuleDefinition, Defaulted | 'fields'> &
  Partial<Pick<BillModule, Defaulted>> & {
    fields: Partial<ModuleFieldNames> & Pick<ModuleFieldNames, 'bill_no'>
    /** False where its records have no pictures beside those of their goods, whatever the server says. */
    hasPictures?: boolean
  }): ModuleDefinition {
  const firstForm = module.module_id * 100 + 1
  return {
    audit_type: firstForm,
    quick_search_kind: module.query_kind,
    listPath: 'query',
    log_catalog_id: firstForm,
    approval: [],
    formulaKey: '',
    formulaKind: firstForm,
    ...module,
    blocks: { attachment, ...(hasPictures && { image_info }), ...module.blocks },
    fields: {
      id: 'id',
      create_time: 'createtime',
      op_code: 'opcode',
      op_name: 'opname',
      approve_flow: 'approveflowid',
      approve_status: 'approvestatus',
      exec_status: 'execstatus',
      auto_no: 'isautono',
      ...module.fields,
    },
  }
}
