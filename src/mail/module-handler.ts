import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { hasUserRight } from '@/bills/rights'
import { listSessionUserScopes } from '@/dict/users/member-scope'
import {
  ModuleEntryHandler,
  registerModuleHandler,
  type PushPayload,
  type TodoItemSetting,
} from '@/bills/registry/module-handlers'
import { showErrorToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'

const MAY_WRITE = 20006
/** The box of the mails that wait for the user's approval. */
const FOR_APPROVAL = -999
/** What the home page counts under this id. */
const UNREAD_MAILS = 200_001
/** What a push message points to: one mail, or that some have come. */
const ONE_MAIL = 0
const NEW_MAILS = 1

/** What others open of the mail. */
class MailModuleHandler extends ModuleEntryHandler {
  override get canAdd() {
    return hasUserRight(MAY_WRITE)
  }

  override get canQuickSearch() {
    return true
  }

  override async openTodoItem(item?: TodoItemSetting) {
    const box_value = item?.kind === 1 ? FOR_APPROVAL : null
    await pages.push('/mail', { box_value, show_unread: item?.id === UNREAD_MAILS })
  }

  override async openNotification({ id, type }: PushPayload) {
    if (type === ONE_MAIL && id > 0) await this.openRecord(id)
    else if (type === NEW_MAILS) await pages.push('/mail')
  }

  override async openQuickSearch() {
    await pages.push('/mail/quick_search')
  }

  override async add() {
    if (this.canAdd) await pages.push('/mail/compose')
  }

  /** Only mails of the user himself and of those whom he manages, and what waits for his approval. */
  override async openRecord(id: number) {
    const found = await waitForResult(async ({ signal }) => {
      const [{ findMailById }, { isMailOwnedByCurrentUser }] = await Promise.all([
        import('./record/fetch-mail'),
        import('./record/mail-owner'),
      ])
      const mail = await findMailById(currentSession(), id, signal)
      return { mail, isForApproval: !!mail && isMailOwnedByCurrentUser(mail) }
    })
    if (!found) return
    const { mail, isForApproval } = found
    const isSeen = listSessionUserScopes(moduleIds.mail).some(({ opCode }) =>
      equalsIgnoringCase(opCode, mail?.op_code),
    )
    if (!mail) showErrorToast(translateKey('mail.mail_gone'))
    else if (isSeen || isForApproval) await pages.push('/mail/view', mail)
    else showErrorToast(translateKey('mail.not_yours'))
  }
}

registerModuleHandler(moduleIds.mail, new MailModuleHandler())
