import { h } from 'vue'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { listSessionUserScopes } from '@/dict/users/member-scope'
import { localizedMemberName } from '@/dict/users/organization'
import { preferences } from '@/platform/preferences'
import type { ListFilter } from './list-filter'
import OperatorPanel from './OperatorPanel.vue'

/** Whose records a list shows: first of all the user's own. */
export class OperatorFilter extends Model implements ListFilter {
  codes: readonly string[]
  readonly preferenceKey: string
  private readonly ownCode: string

  constructor(
    readonly moduleId: number,
    readonly options: { single?: boolean } = {},
  ) {
    super()
    const session = currentSession()
    this.preferenceKey = session.preferenceKey(moduleId, 'user_select')
    this.ownCode = session.userName
    this.codes = [session.userName]
  }

  /** The first one's name and how many follow. */
  get title() {
    const [first = '', ...others] = this.codes
    return this.nameOf(first) + (others.length ? ` +${others.length}` : '')
  }

  get selection() {
    return this.codes.map((code) => ({ key: code, text: this.nameOf(code) }))
  }

  async restore() {
    const stored = await preferences.get(this.preferenceKey)
    this.choose(stored ? stored.split(';') : [])
  }

  /** Nobody stands for the user himself. */
  choose(codes: readonly string[]) {
    this.codes = codes.length ? codes : [this.ownCode]
  }

  toQuery() {
    return { op_codes: [...this.codes] }
  }

  panel(done: () => void) {
    const onChoose = (codes: string[]) => {
      this.choose(codes)
      done()
    }
    return h(OperatorPanel, { filter: this, onChoose })
  }

  private nameOf(code: string) {
    const scope = listSessionUserScopes(this.moduleId).find((user) =>
      equalsIgnoringCase(user.opCode, code),
    )
    if (scope) return localizedMemberName({ name: scope.opName, englishName: scope.englishName })
    return dictionaryCache().getCachedDictionary('DictUser')?.getDictionaryValueByKey(code) ?? code
  }
}
