// Notices tell the warehouse what is to come in or to go out. Nobody approves them: they are open until all of it has.
import { watch } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { asQuestion, translateKey } from '@/core/translations'
import { buildFollowOnMenu } from '@/bills/actions/follow-on-bills'
import { runSentOperation } from '@/bills/actions/sent-operation'
import { buildReportMenu } from '@/bills/actions/reports/report-menu'
import { BillRows } from '@/bills/list/bill-rows'
import type { BillModule, ModuleAction } from '@/bills/model/module'
import { isLive, type BillTag } from '@/bills/model/standing'
import { hasUserRight } from '@/bills/rights'
import type { EditRules } from '@/bills/model/edit-rules'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorToast } from '@/ui/overlay'
import { waitForResult, processingText } from '@/ui/overlay/run-operation'
import { sumOf } from './places'

/** Whether something of a notice is still to come or to go. */
export const isOpen = ({ leftnum }: JsonMap) => Number(leftnum) > 0

/** Whether somebody has declared that nothing more of it will. */
export const isClosed = ({ isfinish }: JsonMap) => textOf(isfinish) === '1'

const openTag: BillTag = { caption: 'common.bill_tag_draft', colour: 'grey' }
const doneTag: BillTag = { caption: 'common.bill_tag_finish', colour: 'green' }

export class NoticeRows extends BillRows {
  override buildStatusTags(row: JsonMap) {
    if (!isLive(row)) return super.buildStatusTags(row)
    return [this.isAwaited(row) ? openTag : doneTag]
  }

  /** Whether the warehouse still has something to do with it. */
  protected isAwaited(row: JsonMap) {
    return isOpen(row) && !isClosed(row)
  }

  /** They are printed most of all, and nobody approves or copies them. */
  override async buildRowMoreActions(row: JsonMap) {
    const { module } = this.model
    return [
      ...buildReportMenu(module, row),
      ...this.buildModuleActions(row),
      ...buildFollowOnMenu(module, row, this),
    ]
  }

  protected override mayDelete(row: JsonMap) {
    const { delete_right, garbage_right } = this.model
    if (!isLive(row)) return hasUserRight(garbage_right)
    return this.isAwaited(row) && hasUserRight(delete_right)
  }
}

/** What is done is changed only by those who hold a right for it. */
export const mayEditNotice =
  (right: number, rightWhenDone: number): BillModule['mayEdit'] =>
  (notice) =>
    isLive(notice) && hasUserRight(right) && (isOpen(notice) || hasUserRight(rightWhenDone))

interface Completion {
  right: number
  when: (notice: JsonMap) => boolean
  /** Opens again what somebody has completed. */
  isUndone?: boolean
  /** Whether the server lets it be done; otherwise it always does. */
  isAllowed?: (id: number, session: UserSession) => Promise<boolean>
  send: (id: number, session: UserSession) => Promise<unknown>
  /** What the notice says of itself from then on. */
  result: (id: number, session: UserSession) => JsonMap | Promise<JsonMap>
}

/** Nothing more comes of a notice, although something is left; or it does after all. */
export function completeByHand({ isUndone, isAllowed, ...step }: Completion): ModuleAction {
  const [title, question, icon] = isUndone
    ? ['warehouse.undo_manual_complete', 'warehouse.confirm_undo_manual_complete', 'cancel']
    : ['warehouse.manual_complete', 'warehouse.confirm_manual_complete', 'done_all']
  return {
    title,
    icon,
    // The warehouse completes what others have announced: it needs no right for them.
    when: (notice) => hasUserRight(step.right) && step.when(notice),
    inAnyState: true,
    async run({ id, module, session, listener, goOn }) {
      const answer = await waitForResult(async () => ({
        isAllowed: (await isAllowed?.(id, session)) ?? true,
      }))
      if (!answer) return
      if (!answer.isAllowed) {
        return showErrorToast(`${translateKey('warehouse.manual_can_undo_manual_complete')}!`)
      }
      if ((await showConfirmDialog(asQuestion(translateKey(question)))) !== 'yes') return
      const tell = (news: JsonMap) =>
        listener.onRowsChanged([id], { rows: [{ ...news, [module.fields.id]: id }] })
      const recheck = async () => {
        const path = `${module.module_name}/get`
        const notice = await session.loadData(path, { data: { bill_id: id } })
        if (!notice || step.when(notice)) return false
        tell(notice)
        return true
      }
      const send = () => step.send(id, session)
      if (!(await runSentOperation(processingText(), send, recheck))) return
      const follow = async () => tell(await step.result(id, session))
      // What nobody could tell, the list finds out by itself.
      await follow().catch(() => listener.onRowsChanged([id], {}))
      await goOn()
    },
  }
}

/** Notices say themselves whether their number is an automatic one, which the server completes. */
export const tellAutomaticNumber: NonNullable<EditRules['follow']> = (notice) => {
  watch(
    () => !!notice.data.__scheduleno,
    (isAutomatic) => notice.findFormField('isautono')?.setFieldValue(isAutomatic ? 1 : 0),
    { flush: 'sync' },
  )
}

/** A notice announces at least something. */
export const checkNotice: BillModule['checkBeforeSave'] = ({ goods }) => {
  if (!goods) return true
  const rows = goods.recordsOf()
  if (sumOf(rows, 'stdnum')) return true
  const problem = rows.length ? 'detail_cannot_be_all_zero' : 'detail_cannot_be_empty'
  return { block: goods, message: translateKey(`warehouse.${problem}`) }
}
