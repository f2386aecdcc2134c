import { formatDateTimeText } from '@/core/dates'
import { editModes } from '@/core/edit-modes'
import { textOf, type JsonMap } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { asQuestion, translateKey } from '@/core/translations'
import { validateRequired } from '@/forms/validators'
import { showConfirmDialog } from '@/ui/dialogs'
import {
  checkFormItems,
  DateFormItem,
  NumberFormItem,
  TextFormItem,
  type AnyFormItem,
  type FormItemOptions,
} from '@/ui/form-items/form-items'
import { fetchRecord } from '../../model/bill'
import type { BillModule } from '../../model/module'
import { standingOf } from '../../model/standing'
import { runSentOperation } from '../sent-operation'

/** Why and how a record is changed that was approved before. The server then opens it for the change. */
export class ChangeRequest {
  readonly items: readonly AnyFormItem[]
  /** The user has had it carried out, whatever has become of it. */
  isSent = false
  private readonly session = currentSession()
  private readonly path: string
  /** What the server gets, with what the user enters. */
  private readonly data: JsonMap
  /** The last try may have reached the server. */
  private isUnanswered = false

  constructor(
    private readonly module: BillModule,
    record: JsonMap,
    /** Answers whether the record has gone on. */
    private readonly recheck: () => Promise<boolean | undefined>,
  ) {
    const { module_id, module_name, fields } = module
    this.path = `${module_name}/apply-change`
    this.data = {
      editmode: editModes.changed,
      moduleid: module_id,
      billid: Number(record[fields.id]),
      billno: textOf(record[fields.bill_no]),
      chgno: Number(textOf(record[fields.change_count ?? '']) || 1),
      chgdate: formatDateTimeText(new Date()),
      chgopname: this.session.personal_name || this.session.userName,
      chgreason: '',
      chgterm: '',
      chgpterm: '',
      chgnterm: '',
      opcode: textOf(record[fields.op_code]),
      opname: textOf(record[fields.op_name]),
    }
    const required = { checks: [validateRequired] }
    const given = { ...required, readOnly: true }
    this.items = [
      this.makeItem(TextFormItem, 'billno', 'document_no', given),
      this.makeItem(NumberFormItem, 'chgno', 'number_of_changes', given),
      this.makeItem(DateFormItem, 'chgdate', 'change_date', required),
      this.makeItem(TextFormItem, 'chgopname', 'change_person', given),
      this.makeItem(TextFormItem, 'chgreason', 'reason_for_change', { ...required, lines: 2 }),
      this.makeItem(TextFormItem, 'chgterm', 'change_terms', { lines: 2 }),
      this.makeItem(TextFormItem, 'chgpterm', 'content_before_change', { lines: 2 }),
      this.makeItem(TextFormItem, 'chgnterm', 'content_after_change', { lines: 2 }),
    ]
  }

  /** The user has written something. */
  get isFilled() {
    const { chgreason, chgterm, chgpterm, chgnterm } = this.data
    return [chgreason, chgterm, chgpterm, chgnterm].some(Boolean)
  }

  /** Answers whether the server has opened the record. */
  async applyBillChange() {
    if (!checkFormItems(this.items)) return false
    const question = asQuestion(translateKey('public.whether_to_execute'))
    if ((await showConfirmDialog(question)) !== 'yes') return false
    const send = (signal: AbortSignal) => this.send(signal)
    return runSentOperation(translateKey('public.is_executing'), send, this.recheck)
  }

  private async send(signal: AbortSignal) {
    if (await this.hasArrived()) return true
    this.isSent = true
    try {
      return await this.session.writeData(this.path, { data: this.data, signal })
    } catch (error) {
      this.isUnanswered ||= error instanceof RequestError && error.mayHaveArrived
      if (await this.hasArrived()) return true
      throw error
    }
  }

  /** Without an answer the record itself tells whether it was opened: a colleague may have finished it instead. */
  private async hasArrived() {
    if (!this.isUnanswered || !(await this.recheck())) return false
    const record = await fetchRecord(this.module, Number(this.data.billid))
    return !!record && ['draft', 'waiting'].includes(standingOf(this.module, record) ?? '')
  }

  private makeItem(
    Item: new (options: FormItemOptions) => AnyFormItem,
    name: string,
    caption: string,
    options: Partial<FormItemOptions>,
  ) {
    return new Item({
      label: translateKey(`public.${caption}`),
      value: this.data[name],
      onChange: (text) => {
        this.data[name] = text
      },
      ...options,
    })
  }
}
