import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { fetchFormulas } from '@/formulas/engine'
import { loadCurrencyRates } from '@/formulas/exchange-rates'
import { Bill } from '../model/bill'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel } from '../model/module-model'
import type { BillEditRouteArgs } from '../model/route-args'
import { mayEditRecord } from '../rights'
import { lockFields, prepareToRead } from '../rules/prepare-record'
import { EditedBill, type FillBill } from './edited-bill'
import { operationLogSettings } from './save/change-log'

type Options = BillEditRouteArgs['options']

export const NEW_BILL = -1

/** The parts that have a tab where a record is edited, in the server's order. `only`: some, while the rest stays as it is. */
export const blocksToEdit = ({ blocks }: Bill, only: Options['only']) =>
  blocks.filter(({ name, isShownInEdit, type, origin }) =>
    only
      ? only.parts.includes(name) && origin === 'fixed'
      : isShownInEdit && !!type.view && !type.isBesideFields,
  )

/** Gets a record and makes it ready for changes: when its page opens, and again when others have changed it meanwhile. */
export class BillLoader {
  private readonly session = currentSession()
  private formulas: ReturnType<typeof fetchFormulas> | undefined

  constructor(
    private readonly module: BillModule,
    private readonly options: Options,
    /** What the request for the record says besides. */
    private readonly findQuery: () => JsonMap,
  ) {}

  /** Formulas are asked for together with the record. Whoever needs them hears if they don't come. */
  askForFormulas() {
    const { formulaKind, module_id } = this.module
    this.formulas = fetchFormulas(formulaKind, module_id)
    this.formulas.catch(debugLog)
    loadCurrencyRates().catch(debugLog)
  }

  /** Nothing of it is loaded yet. */
  async createBill(id: number) {
    const model = await getOrCreateModuleModel(this.module, this.session)
    return new Bill(model, id > 0 ? id : NEW_BILL, this.session, this.findQuery())
  }

  async loadBill(id: number) {
    const bill = await this.createBill(id)
    operationLogSettings().load()
    await this.loadParts(bill)
    return bill
  }

  loadParts(bill: Bill) {
    return bill.loadForEditing(this.options.only?.parts)
  }

  async mayEdit({ head, model }: Bill) {
    if (!head) throw new Error(translateKey('common.bill_not_exist'))
    return !!this.options.only || head.isNew || (await mayEditRecord(model, head.data))
  }

  /** `fill` puts into the record what it does not have from the server. */
  async prepareBill(bill: Bill, fill?: FillBill) {
    const { only, kind, values } = this.options
    const mayEdit = await this.mayEdit(bill)
    const edited = new EditedBill(bill, !mayEdit)
    // Files need no formulas, and the rest of the record stays as it is.
    const isOnlyFiles = only && blocksToEdit(bill, only).every(({ type }) => type.fileKind)
    const { formulas } = this
    this.formulas = undefined
    if (!mayEdit) await prepareToRead(edited.head, this.module.head ?? {}, { bill })
    else if (!isOnlyFiles) await edited.open({ fill, kind, values, formulas })
    else await fill?.(edited)
    if (only) lockFields(edited.head)
    return edited
  }
}
