import { addMonths, formatDateText, parseDateTimeValue } from '@/core/dates'
import { today } from '@/core/dates/today'
import { HomeCard } from '../cards/home-card'
import { permittedRows } from '../cards/home-items'
import { parseChartDefinition, type ChartDefinition } from './chart-definition'

/** What the people are compared by. */
interface Measure {
  title: string
  /** The largest value of all. */
  maximum: number
}

interface RankedPerson {
  userCode: string
  name: string
  /** By measure; undefined where the server tells none. */
  values: readonly (number | undefined)[]
}

interface RankingOptions {
  chartId: number
  /** The type of the measure that decides the order; without it the first one does. */
  sortType?: number
  /** The types of the measures that are asked for; otherwise all. */
  items?: readonly number[]
}

/** Two days as texts: a midnight would be another day as soon as the user is in another time zone. */
interface DayRange {
  begin: string
  end: string
}

/** Compares people over some time. */
export class Ranking extends HomeCard {
  private chosen: DayRange | undefined
  private loaded: DayRange | undefined
  measures: readonly Measure[] = []
  people: readonly RankedPerson[] = []

  constructor(private readonly options: RankingOptions) {
    super()
  }

  /** The last month until the user chooses. */
  get range() {
    const { begin, end } = this.chosen ?? {}
    return {
      begin: parseDateTimeValue(begin) ?? addMonths(today.value, -1),
      end: parseDateTimeValue(end) ?? today.value,
    }
  }

  protected async load() {
    // What was under way when the user chose has come since.
    if (this.loaded !== this.chosen) this.isFilled = false
    this.loaded = this.chosen
    const { chartId, sortType, items } = this.options
    const { begin, end } = toDays(this.range)
    const data = {
      id: chartId,
      begin_date: begin,
      end_date: end,
      ...(items && { items }),
    }
    const rows = await this.session.loadDataList('workspace/get-chart-item', { data })
    if (!rows.length && this.isFilled) return
    const charts = permittedRows(rows).map(parseChartDefinition)
    const decisive = Math.max(
      charts.findLastIndex(({ type }) => type === sortType),
      0,
    )
    this.measures = charts.map(({ title, data }) => ({
      title,
      maximum: Math.max(0, ...data.map(({ value = 0 }) => value)),
    }))
    this.people = rankPeople(charts, decisive)
  }

  /** Also comes when the user leaves the dates as they were: then the figures stay while they load anew. */
  async changeRange(begin: Date, end: Date) {
    const [before, chosen] = [toDays(this.range), toDays({ begin, end })]
    if (chosen.begin !== before.begin || chosen.end !== before.end) {
      this.chosen = chosen
      // The figures of other dates would be read as those of the new ones.
      this.isFilled = false
    }
    await this.reload()
  }
}

const toDays = ({ begin, end }: { begin: Date; end: Date }): DayRange => ({
  begin: formatDateText(begin),
  end: formatDateText(end),
})

/** Each chart has the people as its points, named by their codes and names. */
function rankPeople(charts: readonly ChartDefinition[], decisive: number): RankedPerson[] {
  const values = charts.map(({ data }) => new Map(data.map(({ name, value }) => [name, value])))
  const keys = new Set(charts.flatMap(({ data }) => data.map(({ name }) => name)))
  return [...keys]
    .map((key) => {
      const parts = key.split('|')
      return {
        userCode: parts[0] ?? '',
        name: parts.at(-1) ?? '',
        values: values.map((ofMeasure) => ofMeasure.get(key)),
      }
    })
    .toSorted((a, b) => (b.values[decisive] ?? 0) - (a.values[decisive] ?? 0))
}
