/*
 * Checks the way of chart data from the server's answer to the finished drawing, and the ranking
 * of people that is built from the same answers. The tests share one sample server and one
 * signed-in session. A test that replaces an answer with disturb(path, ...) therefore has to call
 * disturb(path) without one afterwards, or the next test would get the replaced answer too.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { chartTypes, parseChartDefinition } from './chart-definition'
import { ChartList } from './chart-list'
import { chartOptions } from './chart-options'
import { Ranking } from './ranking'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

const path = 'workspace/get-chart-item'
const answer = (result: object[]) => ({
  body: JSON.stringify({ err_code: 0, err_msg: '', result }),
})

it('reads numbers from texts, and any unknown kind as a line', () => {
  const data = [
    { name: 'a', value: ' 7 ', value2: '7.5' },
    { name: 'b', value: 'x' },
  ]
  expect(parseChartDefinition({ chart_type: 'ctPie', data })).toMatchObject({
    chartType: 'ctLine',
    showLabel: false,
    data: [
      { name: 'a', value: 7, value2: 7.5 },
      { name: 'b', value: undefined, value2: undefined },
    ],
  })
  expect(parseChartDefinition({ chart_type: 'ChartType.ctPie' }).chartType).toBe('ctPie')
})

it('every kind of chart is drawn from its values', async () => {
  // These three numbers together have to bring every kind of chart; the comparison of the sets
  // below fails when a kind has no sample.
  const lists = [300_001, 1_700_001, 1_700_002].map((id) => new ChartList(id))
  await Promise.all(lists.map((list) => list.reload()))
  const charts = lists.flatMap((list) => list.charts)
  expect(new Set(charts.map(({ chartType }) => chartType))).toEqual(new Set(chartTypes))

  const look = { font: '', series: [], text: '', lines: '', background: '', width: 320 }
  const { init } = await import('./chart-kit')
  for (const chart of charts) {
    // With ssr the library draws into a text and needs no element, hence the null and the explicit
    // size.
    const drawing = init(null, undefined, { renderer: 'svg', ssr: true, width: 320, height: 240 })
    // Without this the text could show the beginning of an animation, where shapes have not grown
    // yet.
    drawing.setOption({ ...chartOptions(chart, look), animation: false })
    const shapes = drawing.renderToSVGString().match(/<(path|polygon) /g) ?? []
    expect(shapes.length, chart.chartType).toBeGreaterThan(1)
    drawing.dispose()
  }
})

it('shows only charts of the modules that the user has, and keeps them when there are no new ones', async () => {
  const list = new ChartList(1)
  // The first chart names no module and stays, the second belongs to one that this user lacks.
  server.disturb(path, answer([{ id: 1 }, { id: 2, module_id: 3202 }, { id: 3, module_id: 1700 }]))
  await list.reload()
  server.disturb(path, answer([]))
  await list.reload()
  server.disturb(path)
  expect(list.charts.map(({ id }) => id)).toEqual([1, 3])
})

it('ranks people by the decisive measure, each value in its place', async () => {
  const ranking = new Ranking({ chartId: 1_000_001, sortType: 2, items: [1, 2] })
  const point = (name: string, value: number) => ({ name, value })
  server.disturb(
    path,
    answer([
      { type: 1, title: 'Sent', data: [point('ann|Ann', 9)] },
      {
        type: 2,
        title: 'Received',
        data: [point('ben|Ben', 4.5), point('ann|Ann', 2), point('Cy', 3)],
      },
    ]),
  )
  // Months count from 0 here, so these are 3 February and 3 March.
  await ranking.changeRange(new Date(2024, 1, 3), new Date(2024, 2, 3))
  server.disturb(path)
  expect(server.requests.at(-1)?.body).toEqual({
    id: 1_000_001,
    begin_date: '2024-02-03',
    end_date: '2024-03-03',
    items: [1, 2],
  })
  // Type 2 is the second measure and decides: 4.5, 3, 2. Ann's 9 in the first one doesn't help
  // her. "Cy" has no bar, so the whole text is both code and name.
  expect(ranking.people).toEqual([
    { userCode: 'ben', name: 'Ben', values: [undefined, 4.5] },
    { userCode: 'Cy', name: 'Cy', values: [undefined, 3] },
    { userCode: 'ann', name: 'Ann', values: [9, 2] },
  ])
  expect(ranking.measures.map(({ maximum }) => maximum)).toEqual([9, 4.5])

  // Without an answer a refresh keeps the figures, but those of other dates would be wrong.
  server.disturb(path, answer([]))
  await ranking.reload()
  // The same days again are no new choice, so the empty answer still leaves the three people.
  await ranking.changeRange(new Date(2024, 1, 3), new Date(2024, 2, 3))
  expect(ranking.people).toHaveLength(3)
  await ranking.changeRange(new Date(1990, 0, 1), new Date(1990, 1, 1))
  server.disturb(path)
  expect(ranking.people).toEqual([])

  // Also when the user chooses while they are still on their way.
  const release = server.hold(path)
  // Emptied so that the wait below ends only when the slow request itself has reached the server.
  server.requests.splice(0)
  const slow = ranking.reload()
  await vi.waitUntil(() => server.requests.length)
  const next = ranking.changeRange(new Date(1991, 0, 1), new Date(1991, 1, 1))
  release()
  await slow
  // The held answer still brings figures of 1990, after changeRange has already cleared isFilled.
  // The load that follows must notice by itself that the chosen dates differ from the loaded ones,
  // or the empty answer would leave these people in place.
  expect(ranking.people).not.toEqual([])
  server.disturb(path, answer([]))
  await next
  server.disturb(path)
  expect(ranking.people).toEqual([])
})
