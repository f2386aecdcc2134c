/*
 * Turns the loosely typed answer of the server into chart definitions of a fixed shape.
 * parseChartDefinition reads the chart itself and passes its points to parseChartDataItem, which
 * sends both values through parseNumberText. An unreadable value stays undefined instead of
 * becoming 0, so whoever draws the chart decides what a gap looks like.
 */
import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'

export const chartTypes = [
  'ctLine',
  'ctArea',
  'ctColumn',
  'ctColumn2',
  'ctBar',
  'ctBar2',
  'ctPie',
  'ctPyramid',
  'ctFunnel',
  'ctRadial',
] as const
export type ChartType = (typeof chartTypes)[number]

export interface ChartDataItem {
  name: string
  value: number | undefined
  /** Only charts with two series have it. */
  value2: number | undefined
}

/** A chart as the server describes it. */
export interface ChartDefinition {
  id: number
  /** What the chart measures, by the server's numbers. */
  type: number
  title: string
  chartType: ChartType
  data: readonly ChartDataItem[]
  series1: string
  series2: string
  showLabel: boolean
}

/**
 * A kind counts only with its prefix: "ChartType.ctPie" gives ctPie, while a bare "ctPie" becomes
 * ctLine.
 */
export function parseChartDefinition(map: JsonMap): ChartDefinition {
  const { id, type, title, chart_type, data, series1, series2, show_label } = map
  return {
    id: Number(id ?? 0),
    type: Number(type ?? 0),
    title: textOf(title),
    chartType: chartTypes.find((name) => chart_type === `ChartType.${name}`) ?? 'ctLine',
    data: listMaps(data).map(parseChartDataItem),
    series1: textOf(series1),
    series2: textOf(series2),
    showLabel: isTrue(show_label),
  }
}

function parseChartDataItem({ name, value, value2 }: JsonMap): ChartDataItem {
  return { name: textOf(name), value: parseNumberText(value), value2: parseNumberText(value2) }
}

/** Numbers may come as texts. */
function parseNumberText(value: unknown) {
  // The empty text needs its own check below, because Number('') is 0.
  const text = textOf(value).trim()
  const number = Number(text)
  return text && Number.isFinite(number) ? number : undefined
}
