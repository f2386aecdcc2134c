import { watch } from 'vue'
import { Model } from '@/core/model'
import { login, type UserSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { signInHolder } from '../sign-in'

class LoginForm extends Model {
  userName = ''
  password = ''
  agreementAccepted = false
  state: 'LoginIdle' | 'LoginInProgress' | 'LoginSucceeded' | 'LoginFailed' = 'LoginIdle'
  /** Why the last attempt failed. */
  message = ''

  /** One attempt at a time. After a success the sign-in state takes over. */
  async submitLogin() {
    if (this.state === 'LoginInProgress') return
    const userName = this.userName.trim()
    // Blanks belong to a password.
    const { password } = this
    if (!userName || !password) return this.fail(translateKey('common.login_check_required'))
    this.state = 'LoginInProgress'
    let session: UserSession
    try {
      session = await login(password, userName)
    } catch (error) {
      return this.fail(reasonOf(error))
    }
    this.state = 'LoginSucceeded'
    await signInHolder.completeSignIn(session)
  }

  private fail(message: string) {
    this.state = 'LoginFailed'
    this.message = message
  }
}

let current: LoginForm | undefined

// The stored session may sign in, too, while something is typed already.
watch(
  () => signInHolder.state === 'SignedIn',
  () => (current = undefined),
  { flush: 'sync' },
)

/** The form lives until somebody is signed in: what was typed is still there when completing the sign-in fails. */
export function currentLoginForm() {
  return (current ??= new LoginForm())
}
