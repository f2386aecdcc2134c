import { inTurn } from '@/core/in-turn'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { reasonOf } from '@/core/text'

/**
 * A part of the home page that loads by itself. What it shows stays while it loads anew, and also when that fails:
 * then it says so, and the other parts go on.
 */
export abstract class HomeCard extends Model {
  /** There is an answer to show, be it that there is nothing. */
  isFilled = false
  error = ''
  /** How often it was asked for. */
  loads = 0
  protected readonly session = currentSession()

  /** Nobody has seen it yet, so there is nothing to load anew either. */
  get isNew() {
    return !this.loads
  }

  readonly reload = inTurn(async () => {
    this.loads += 1
    this.error = ''
    try {
      await this.load()
      this.isFilled = true
    } catch (error) {
      debugLog(error)
      this.error = reasonOf(error)
    }
  })

  protected abstract load(): Promise<void>
}
