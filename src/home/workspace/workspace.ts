import { onAppEvent } from '@/core/events'
import { Model } from '@/core/model'
import { ChartList } from '../charts/chart-list'
import { Ranking } from '../charts/ranking'
import { TabBarNavDoubleTap, TabSwitchEvent } from '../tabs/home-tabs'
import { TodoCard } from '../to-dos/todo-items'
import { WarningCard } from '../warnings/warning-items'

/** Who comes back to the workspace after a longer time finds it loaded anew. */
const LONG_ABSENCE = 300_000

/** The cards of the user's working day. */
export class Workspace extends Model {
  readonly todos = new TodoCard()
  readonly warnings = new WarningCard()
  readonly statistics = [
    {
      title: 'home.employee_pk',
      card: new Ranking({ chartId: 1_000_001, sortType: 2, items: [1, 2, 3] }),
    },
    { title: 'home.mail_sending_receiving', card: new Ranking({ chartId: 2_000_001 }) },
    { title: 'home.business_opportunities', card: new ChartList(300_001) },
    { title: 'home.annual_sales_target', card: new ChartList(1_700_001) },
    { title: 'home.monthly_sales_target', card: new ChartList(1_700_002) },
  ]
  refreshing = false
  private isShown = true
  private leftAt = 0

  constructor(private readonly refreshAgenda: () => Promise<void>) {
    super()
  }

  /** One after the other, from the top. Each tells itself when it fails; what nobody has seen yet loads when shown. */
  async reloadWorkspaceCards() {
    if (this.refreshing) return
    this.refreshing = true
    await this.todos.reload()
    await this.warnings.reload()
    await this.refreshAgenda()
    for (const { card } of this.statistics) if (!card.isNew) await card.reload()
    this.refreshing = false
  }

  /** Reloads when the user comes back or asks for it by a double tap. The answer ends it. */
  followVisits() {
    const ends = [
      onAppEvent(TabSwitchEvent, ({ to }) => {
        const comesBack = to === 'workspace'
        if (comesBack && Date.now() - this.leftAt > LONG_ABSENCE) void this.reloadWorkspaceCards()
        if (this.isShown && !comesBack) this.leftAt = Date.now()
        this.isShown = comesBack
      }),
      onAppEvent(TabBarNavDoubleTap, ({ tab }) => {
        if (tab === 'workspace') void this.reloadWorkspaceCards()
      }),
      onAppEvent('appLifecycleStateResumed', () => {
        if (this.isShown) void this.reloadWorkspaceCards()
      }),
    ]
    return () => ends.forEach((end) => end())
  }
}
