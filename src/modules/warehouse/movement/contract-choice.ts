/*
 * Finds the contract that goods are moved to and writes it into their row. chooseContract asks for
 * search conditions, pushes a route with them and the row's data, and waits for its result;
 * anything but a JSON map leaves the row as it is. The page asks the server page by page, and
 * tapping its rows keeps at most one contract chosen. A contract's leftnum replaces the limit in
 * allownum, and valuesWithoutContract reads the former limit back.
 */
import { moduleIds } from '@/core/module-ids'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { getOrCreateModuleModel, type ModuleModel } from '@/bills/model/module-model'
import { askForConditions } from '@/bills/search/ask-conditions'
import { QueryScheme } from '@/bills/conditions/query-scheme'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { Selection } from '@/ui/sheets/selection'
import { numbersBefore, replaceNumbers } from '@/warehouse/replaced-numbers'
import sale from '../../sale'
import { ContractChoiceRouteArgs } from './route-args'

const SEARCH_FORM = { module_id: moduleIds.movement, query_kind: 210133 }

/** Goods of this kind belong to no contract. */
export const withoutContract = '2'

/** The contracts that a search has found for the goods. One of them is chosen. */
export class ContractChoicePage extends Page {
  readonly list: PagedRows<JsonMap>
  readonly selection = new Selection<JsonMap>(({ id }) => [id])
  private model: ModuleModel | undefined
  private readonly session = currentSession()

  constructor(private readonly args: ContractChoiceRouteArgs) {
    super()
    this.list = new PagedRows<JsonMap>({
      rowKey: ({ id }) => Number(id),
      query: (request) => this.queryContracts(request),
      open: (contract) => this.selection.chooseOnly(contract),
    })
  }

  get title() {
    return translateKey('warehouse.contract')
  }

  get form() {
    return this.model?.listForm
  }

  toggle(contract: JsonMap) {
    // Read before the selection changes, since openedKey below depends on the former state, too.
    // Tapping the chosen contract again gives it up and closes it; tapping another one replaces
    // both.
    const wasChosen = this.selection.isChosen(contract)
    if (wasChosen) this.selection.selectNone([contract])
    else this.selection.chooseOnly(contract)
    this.list.openedKey = wasChosen ? undefined : this.list.rowKey(contract)
  }

  protected override async load() {
    this.model = await getOrCreateModuleModel(sale, this.session)
  }

  private queryContracts({ index, size, signal, pageCounts }: PageRequest<JsonMap>) {
    // Nobody takes what he doesn't see any more.
    if (index === 1) this.selection.selectNone(this.selection.chosenItems)
    const { scheme, goods } = this.args
    // The conditions of the scheme come first, so the keys below win over any of the same name. A
    // contractid that is missing or no number is sent as 0.
    const data = {
      ...scheme.buildQuery(),
      page_size: size,
      page_index: index,
      goods_code: textOf(goods.goodscode),
      spec_no: textOf(goods.specno),
      contract_id: Number(goods.contractid) || 0,
    }
    return this.session.loadDataList('transfer/contract', { data, signal, pageCounts })
  }
}

/** Lets the user say to which contract goods are moved. */
export async function chooseContract(goods: RecordRowModel) {
  const type = textOf(goods.data.newcontracttype)
  // The user isn't asked for conditions in vain: without a type, or with '2', no contract is
  // needed.
  if (!type || type === withoutContract) return
  const session = currentSession()
  const scheme = await askForConditions(translateKey('warehouse.contract'), () =>
    QueryScheme.load(session, SEARCH_FORM),
  )
  if (!scheme) return
  const args = new ContractChoiceRouteArgs(scheme, goods.data)
  const contract = await pages.push('/warehouse/movement/search_contract_result', args)
  if (!isJsonMap(contract)) return
  const { contractno, contractid, leftnum } = contract
  goods.findFormField('newcontractno')?.setFormFieldValue(contractno)
  goods.findFormField('newcontractid')?.setFormFieldValue(contractid)
  const limit = goods.findFormField('allownum')
  // A leftnum of 3 makes 3 the new limit. One that is missing or no number makes it 0.
  if (limit) replaceNumbers([limit], [Number(leftnum) || 0])
}

/** What goods hold that go to no contract: as many of them may go as before one was chosen. */
export function valuesWithoutContract(goods: RecordRowModel) {
  const limit = goods.findFormField('allownum')
  // Without the field there is nothing to look up, and allownum is returned as undefined.
  const [allownum] = limit ? numbersBefore([limit]) : []
  return { newcontractno: '', newcontractid: '', allownum }
}
