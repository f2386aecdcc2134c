import { textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { defineModule } from '@/bills/definition'
import { pathOf } from '@/bills/model/module'
import { BillEditRouteArgs, type RecordListener } from '@/bills/model/route-args'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { ModuleForms } from '@/forms/structures/module-forms'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showSuccessToast } from '@/ui/overlay'
import { goodsPart } from '../common/parts'

export const feedbackRoute = '/inquire/feedback/edit'

/** Asks for what all suppliers have answered to an inquiry. */
const answersTo = (inquireid: number) => ({ inquireid, providerid: -1 })

/** The goods of an inquiry with what suppliers want for them. */
export const feedbackGoods = goodsPart({
  path: '/get-feedback-detail',
  masterKey: 'inquirertnid',
  goods: { pictures: 410001 },
  query: ({ bill }) => ({ ...answersTo(bill.id), ...bill.query }),
})

class FeedbackForms extends ModuleForms {
  /** The server calls it as the form of any module, and knows its fields by another name. */
  protected override get mainForm() {
    return super.mainForm === 'main' ? 'feedback' : super.mainForm
  }

  override getStructurePath() {
    return `${this.moduleName}/structure-feedback`
  }
}

/** Whoever has opened the answers shows the inquiry, and knows nothing of their numbers. */
const aboutInquiry = ({ billId, opener }: BillEditRouteArgs): RecordListener => ({
  onRowsChanged() {},
  onRecordSaved: () => opener?.onRecordSaved(billId, {}),
})

/** What suppliers have answered to an inquiry, one of them at a time. */
class FeedbackEditPage extends BillEditPage {
  private answers: readonly JsonMap[] = []
  /** The answer to show next. */
  private wanted: number | undefined

  constructor(...[module, args, leave]: ConstructorParameters<typeof BillEditPage>) {
    super(module, new BillEditRouteArgs(args.billId, aboutInquiry(args)), leave)
  }

  /** Its form is called after the supplier, who isn't what is changed here. */
  override get subject() {
    return translateKey(this.module.title)
  }

  override get editActions(): ActionMenuEntry[] {
    return this.answers.map(({ id, providername }) => ({
      title: textOf(providername),
      icon: Number(id) === this.bill.id ? 'check' : 'business',
      action: () => void this.showFeedbackRecord(Number(id)),
    }))
  }

  protected override get recordQuery() {
    return answersTo(this.args.billId)
  }

  protected override async findRecordId() {
    const { module, session, recordQuery: data } = this
    this.answers = await session.loadDataList(pathOf(module, 'get'), { data })
    const wanted = this.answers.find((answer) => Number(answer.id) === this.wanted)
    const id = Number((wanted ?? this.answers[0])?.id ?? 0)
    // The inquiry itself is there: nobody has answered it yet.
    if (!id) throw new Error(translateKey('common.empty_data'))
    return id
  }

  protected override async load() {
    await super.load()
    this.wanted = undefined
  }

  /**
   * What the user has changed in the answer before him is saved first, unless he gives it up. While the other one comes,
   * there is none to write into.
   */
  async showFeedbackRecord(id: number) {
    if (id === this.bill.id || this.saving) return
    this.wanted = id
    if (await this.confirmLeaveEditPage()) await this.start()
    // After a failure the next try gets it.
    if (this.loadState === 'ready') this.wanted = undefined
  }

  protected override async finish(id: number) {
    showSuccessToast(translateKey('common.save_success'))
    // Nobody has to wait for the next one before he may leave.
    if (this.wanted) void this.start()
    else this.leave()
    this.args.opener?.onRecordSaved(id, {})
  }
}

/** Several records belong to one inquiry: they have forms of their own, and nobody approves them. */
export default defineModule({
  ...billModuleEntry(moduleIds.inquiry),
  title: 'inquire.inquiry_feedback',
  module_name: 'inquire',
  kinds: undefined,
  createForms: () => new FeedbackForms(moduleIds.inquiry, 'inquire'),
  loadBoxes: async () => [],
  fields: {
    bill_no: '',
    create_time: 'returndate',
    op_code: '',
    approve_flow: '',
    approve_status: '',
    exec_status: '',
    auto_no: '',
  },
  rights: { edit: 0 },
  mayEdit: () => true,
  hasCopies: false,
  recordQuery: () => ({}),
  showsHiddenParts: 'in edit',
  formulaKind: 0,
  editPage: FeedbackEditPage,
  blocks: {
    feedbackproduct: {
      ...feedbackGoods,
      isOwn: ({ inquirertnid }, { id }) => Number(inquirertnid) === id,
    },
  },
})
