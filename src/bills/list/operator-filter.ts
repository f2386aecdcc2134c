/*
 * Keeps the operator codes whose records a list shows and derives the tab's title, the panel's
 * entries and the query's fields from them. The constructor, `restore` and the panel's callback
 * all set the codes through `choose`, so the rule for an empty choice stands in one place.
 */
import { h } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { listSessionUserScopes } from '@/dict/users/member-scope'
import { localizedMemberName } from '@/dict/users/organization'
import { preferences } from '@/platform/preferences'
import type { ListFilter } from '@/ui/filter-bar/list-filter'
import OperatorPanel from './OperatorPanel.vue'

interface OperatorFilterOptions {
  /** Only one can be chosen. */
  single?: boolean
  enabled?: () => boolean
  /** Without a choice the server decides whose records there are; otherwise they are the user's own. */
  everybody?: boolean
}

/** Whose records a list shows. */
export class OperatorFilter extends Model implements ListFilter {
  codes: readonly string[] = []
  readonly preferenceKey: string
  private readonly ownCode: string

  constructor(
    readonly moduleId: number,
    readonly options: OperatorFilterOptions = {},
  ) {
    super()
    // The session is read once, so the preference key and the own code stay those of the user at
    // construction.
    const session = currentSession()
    this.preferenceKey = session.preferenceKey(moduleId, 'user_select')
    this.ownCode = session.userName
    // Gives the filter a usable choice even before `restore` has run.
    this.choose([])
  }

  /** The first one's name and how many follow. */
  get title() {
    // With three codes the title is the first one's name followed by " +2".
    const [first, ...others] = this.codes
    if (!first) return translateKey('common.users')
    return this.nameOf(first) + (others.length ? ` +${others.length}` : '')
  }

  get enabled() {
    return this.options.enabled?.() ?? true
  }

  get selection() {
    return this.codes.map((code) => ({ key: code, text: this.nameOf(code) }))
  }

  /** Whether only the user's own records are shown. */
  get isOwn() {
    const [first, ...others] = this.codes
    return !others.length && equalsIgnoringCase(first, this.ownCode)
  }

  async restore() {
    const stored = await preferences.get(this.preferenceKey)
    // Codes are stored joined by ";", so "a;b" gives two. An empty text must not be split: that
    // would give one blank code, which `choose` would take for a choice.
    this.choose(stored ? stored.split(';') : [])
  }

  choose(codes: readonly string[]) {
    // An empty choice stays empty only with `everybody`; otherwise the own code takes its place.
    this.codes = codes.length || this.options.everybody ? codes : [this.ownCode]
  }

  toQuery(): JsonMap {
    // A single choice goes out as a text, empty if there is none; several go out as a copy of the
    // list.
    return this.options.single ? { op_code: this.codes[0] ?? '' } : { op_codes: [...this.codes] }
  }

  panel(done: () => void) {
    const { single, everybody } = this.options
    const onChoose = (codes: string[]) => {
      // No list of persons offers everybody: another tap on the chosen one leads back there.
      const isOver = single && everybody && codes.join() === this.codes.join()
      this.choose(isOver ? [] : codes)
      done()
    }
    return h(OperatorPanel, { filter: this, onChoose })
  }

  /**
   * Names from the user scopes come before those of the cached dictionary. Blank ones are passed
   * over as well, and the code itself is the last resort.
   */
  private nameOf(code: string) {
    const scope = listSessionUserScopes(this.moduleId).find((user) =>
      equalsIgnoringCase(user.opCode, code),
    )
    const users = dictionaryCache().getCachedDictionary('DictUser')?.items
    const user = users?.find(({ key }) => equalsIgnoringCase(key, code))
    return localizedMemberName({
      name: scope?.opName || user?.value || code,
      englishName: scope?.englishName || textOf(user?.extra?.opename),
    })
  }
}
