/*
 * Loads the charts of one number for a card and leaves out those whose module the user lacks.
 */
import { markRaw } from 'vue'
import { HomeCard } from '../cards/home-card'
import { permittedRows } from '../cards/home-items'
import { parseChartDefinition, type ChartDefinition } from './chart-definition'

/** The charts that the server has under one number. */
export class ChartList extends HomeCard {
  charts: readonly ChartDefinition[] = []

  constructor(private readonly chartId: number) {
    super()
  }

  protected async load() {
    const data = { id: this.chartId }
    const rows = await this.session.loadDataList('workspace/get-chart-item', { data })
    // Rows that are all forbidden empty the list; only an answer without rows keeps it.
    if (rows.length) this.charts = markRaw(permittedRows(rows).map(parseChartDefinition))
  }
}
