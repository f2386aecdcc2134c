import type { EChartsCoreOption } from 'echarts/core'
import { locale } from '@/core/translations'
import type { ChartDefinition, ChartType } from './chart-definition'

/** What a chart takes from the page around it. */
interface ChartLook {
  font: string
  series: string[]
  text: string
  lines: string
  background: string
  /** Of the whole chart, in pixels. */
  width: number
}

type Draw = (chart: ChartDefinition, look: ChartLook) => EChartsCoreOption

const categories = ({ data }: ChartDefinition, { text, lines }: ChartLook) => ({
  type: 'category',
  data: data.map(({ name }) => name),
  axisLabel: { color: text },
  axisLine: { lineStyle: { color: lines } },
  axisTick: { show: false },
})

const values = ({ data }: ChartDefinition, { text, lines }: ChartLook) => ({
  type: 'value',
  // Nobody has signed 0.2 contracts.
  minInterval: data.every(({ value = 0, value2 = 0 }) => [value, value2].every(Number.isInteger))
    ? 1
    : 0,
  axisLabel: { color: text, hideOverlap: true },
  splitLine: { lineStyle: { color: lines } },
})

/** Short enough for a column, in the unit of the axis; the text below the chart has every digit. */
function roughly({ value }: { value: unknown }) {
  if (typeof value !== 'number') return ''
  const maximumFractionDigits = Math.abs(value) < 100 ? 2 : 0
  return value.toLocaleString(locale.languageCode, { maximumFractionDigits })
}

/** As people write it, with all of its decimals. */
export const exactly = (value: number | undefined) =>
  value?.toLocaleString(locale.languageCode, { maximumFractionDigits: 20 }) ?? '-'

type SeriesKey = 'value' | 'value2'

/** One series for each of the keys, with a value for each of the names. */
function series(
  { data, series1, series2, showLabel }: ChartDefinition,
  { text }: ChartLook,
  { keys, ...shape }: { keys: readonly SeriesKey[]; type: 'bar' | 'line'; areaStyle?: object },
) {
  return keys.map((key) => ({
    ...shape,
    name: key === 'value' ? series1 : series2,
    data: data.map((item) => item[key] ?? null),
    label: { show: showLabel, color: text, position: 'top', formatter: roughly },
    labelLayout: { hideOverlap: true },
  }))
}

const grid = { top: 24, right: 12, bottom: 4, left: 4 }

const upright =
  (shape: Parameters<typeof series>[2]): Draw =>
  (chart, look) => ({
    grid,
    xAxis: categories(chart, look),
    yAxis: values(chart, look),
    series: series(chart, look, shape),
  })

/** Read from top to bottom. */
const lying =
  (keys: readonly SeriesKey[]): Draw =>
  (chart, look) => {
    const { axisLabel, ...names } = categories(chart, look)
    return {
      grid: { ...grid, top: 4, right: 40 },
      xAxis: values(chart, look),
      yAxis: {
        ...names,
        inverse: true,
        axisLabel: { ...axisLabel, width: 110, overflow: 'truncate' },
      },
      series: series(chart, look, { type: 'bar', keys }).map((one) => ({
        ...one,
        label: { ...one.label, position: 'right' },
      })),
    }
  }

/** Who can't tell the colours apart reads the names at the parts themselves. */
const parts =
  (
    /** `beside`: the share of the width that a name may take. Round a pie each has a room of its own. */
    { beside, ...shape }: { beside?: number; type: string; [option: string]: unknown },
    shapeParts: (chart: ChartDefinition) => object[] = () => [],
  ): Draw =>
  (chart, { text, background, width }) => {
    const { data, showLabel } = chart
    const shapes = shapeParts(chart)
    const tell = ({ dataIndex }: { dataIndex: number }) => {
      const { name = '', value } = data[dataIndex] ?? {}
      return `${name}: ${exactly(value)}`
    }
    return {
      series: {
        ...shape,
        data: data.map(({ name, value }, index) => ({ name, value: value ?? 0, ...shapes[index] })),
        itemStyle: { borderColor: background, borderWidth: 1 },
        label: {
          color: text,
          ...(beside && { width: Math.max(beside * width - 40, 90) }),
          overflow: 'break',
          formatter: showLabel ? tell : '{b}',
        },
        labelLayout: { hideOverlap: true },
        tooltip: { formatter: tell },
      },
    }
  }

const funnel = { type: 'funnel', beside: 0.4, top: 8, bottom: 8, left: 8, width: '60%' }

/** As high as their values, and as broad as the triangle is there. */
function pyramidParts({ data }: ChartDefinition) {
  const sum = data.reduce((total, { value = 0 }) => total + value, 0)
  let reached = 0
  return data.map(({ value = 0 }) => {
    reached += value
    return { value: reached, itemStyle: { height: `${(100 * value) / (sum || 1)}%` } }
  })
}

/** The longest bar leaves a quarter of the circle to the names. */
const radial: Draw = (chart, look) => {
  const { axisLabel, ...names } = categories(chart, look)
  const longest = Math.max(0, ...chart.data.map(({ value = 0 }) => value))
  const [bars] = series(chart, look, { type: 'bar', keys: ['value'] })
  return {
    polar: { radius: ['15%', '95%'] },
    angleAxis: { show: false, max: (longest * 4) / 3 || 1 },
    radiusAxis: {
      ...names,
      inverse: true,
      axisLabel: { ...axisLabel, interval: 0 },
      axisLine: { show: false },
    },
    series: {
      ...bars,
      coordinateSystem: 'polar',
      colorBy: 'data',
      label: { ...bars?.label, position: 'middle' },
    },
  }
}

const kinds: Record<ChartType, Draw> = {
  ctLine: upright({ type: 'line', keys: ['value'] }),
  ctArea: upright({ type: 'line', keys: ['value'], areaStyle: { opacity: 0.3 } }),
  ctColumn: upright({ type: 'bar', keys: ['value'] }),
  ctColumn2: upright({ type: 'bar', keys: ['value', 'value2'] }),
  ctBar: lying(['value']),
  ctBar2: lying(['value', 'value2']),
  ctPie: parts({ type: 'pie', radius: '65%', labelLine: { length: 8, length2: 8 } }),
  ctPyramid: parts({ ...funnel, sort: 'ascending', min: 0, minSize: 0 }, pyramidParts),
  ctFunnel: parts({ ...funnel, sort: 'none', min: 0, minSize: '8%' }),
  ctRadial: radial,
}

/** What the chart library is to draw. */
export function chartOptions(chart: ChartDefinition, look: ChartLook): EChartsCoreOption {
  return {
    color: look.series,
    textStyle: { fontFamily: look.font, color: look.text },
    // Names come from the server and are no HTML.
    tooltip: { confine: true, triggerOn: 'click', renderMode: 'richText' },
    ...kinds[chart.chartType](chart, look),
  }
}

export const hasTwoSeries = ({ chartType }: ChartDefinition) =>
  chartType === 'ctColumn2' || chartType === 'ctBar2'

/** The other kinds have one series, and no name for it. */
export const hasNamedSeries = ({ chartType }: ChartDefinition) => /^ct(Column|Bar)/.test(chartType)

/** Its points have a colour each. */
export const hasColoredParts = ({ chartType }: ChartDefinition) =>
  ['ctPie', 'ctPyramid', 'ctFunnel', 'ctRadial'].includes(chartType)
