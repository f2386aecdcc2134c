/*
 * Checks three password fields and, once they pass, sends the old and the new password to the
 * server through the current session. Two checks read the text of another field when they run, so
 * they compare what stands there at that moment.
 */
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { checkFormItems, TextFormItem } from '@/ui/form-items/form-items'
import { runOperation } from '@/ui/overlay/run-operation'

/**
 * Only the empty text fails; a single space is a password like any other.
 */
const required = (key: string) => (text: string) => (text ? undefined : translateKey(key))

/** Three passwords as they are typed; blanks count. */
export class PasswordForm extends Model {
  readonly old = new TextFormItem({
    label: translateKey('common.old_password'),
    checks: [required('common.old_password_required')],
    secret: true,
  })
  readonly new = new TextFormItem({
    label: translateKey('common.new_password'),
    checks: [
      required('common.new_password_required'),
      (text) => (text === this.old.text ? translateKey('common.password_different') : undefined),
    ],
    secret: true,
  })
  readonly confirmation = new TextFormItem({
    label: translateKey('common.new_password_confirm'),
    checks: [
      (text) => (text === this.new.text ? undefined : translateKey('common.new_password_check')),
    ],
    secret: true,
  })
  private saving = false

  /** Whether the server has taken the new one. */
  async changePassword() {
    // The flag is read and set with no await between, so a second call while the request runs
    // returns false and sends nothing.
    if (this.saving || !checkFormItems([this.old, this.new, this.confirmation])) return false
    this.saving = true
    const data = { old_password: this.old.text, new_password: this.new.text }
    const change = () => currentSession().postForResult('system/change-password', data)
    const isDone = await runOperation(change, {
      waiting: translateKey('public.saving'),
      done: translateKey('common.modify_success'),
      unanswered: translateKey('common.password_may_be_changed'),
    })
    this.saving = false
    return isDone
  }
}
