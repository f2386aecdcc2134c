import { Model } from '@/core/model'
import { ChartList } from '../charts/chart-list'
import { Ranking } from '../charts/ranking'
import { TodoCard } from '../to-dos/todo-items'
import { WarningCard } from '../warnings/warning-items'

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

  constructor(private readonly refreshAgenda: () => Promise<void>) {
    super()
  }

  get hasFailed() {
    const cards = [this.todos, this.warnings, ...this.statistics.map(({ card }) => card)]
    return cards.some(({ error }) => error)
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
}
