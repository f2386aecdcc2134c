// What the company's figures look like: made of its customers, quotations and contracts, in 10,000 CNY.
import { formatDateTime, type Text } from '../texts.ts'
import { countries, countryKey } from './countries.ts'
import type { Row } from './modules/module.ts'
import { Random } from './random.ts'
import type { User } from './users.ts'

/**
 * The raw material of the charts. `points` functions read rows by column name, so customers need
 * `createdate`, contracts need `signdate`, `contractmoney` and `exchangerate`, and `opcode` has to
 * hold a user's code for the counts by seller.
 */
export interface Figures {
  customers: Row[]
  quotations: Row[]
  contracts: Row[]
  /** Whose own figures are told. */
  staff: User[]
  /** What a user has in his mail boxes. */
  mailsOf: (user: User) => Promise<Row[]>
}

/** As the wire has it. */
interface Point {
  /**
   * For charts by seller or mail user this is code and name with a bar between; otherwise it is a
   * plain label.
   */
  name: string
  value: number
  /**
   * Set by `withTargets` alone, where `value` holds the target and this one the amount reached.
   */
  value2?: number
}

/**
 * `points` may return a promise, as the mail charts do, so a caller has to await it. Most charts
 * here take no notice of `range` and choose their own period.
 */
interface Chart {
  moduleId: number
  /**
   * Counts from 1 within a group, so it tells the charts of one group apart; `moduleId` repeats
   * and cannot.
   */
  type: number
  kind: string
  title: Text
  series?: Text[]
  showLabel?: boolean
  points: (figures: Figures, range: { from: string; to: string }) => Point[] | Promise<Point[]>
}

/**
 * Keeps one decimal: 35.824 becomes 358.24, then 358, then 35.8.
 */
const round = (value: number) => Math.round(value * 10) / 10
/**
 * Turns each row into CNY by its own rate and rounds only the total, so small contracts are not
 * lost one by one. A contract of 50,000 at 7.1648 is 358,240 CNY and gives 35.8. No rows give 0,
 * but one row without a number makes the whole sum NaN.
 */
const amountOf = (rows: Row[]) =>
  round(
    rows.reduce((sum, row) => sum + Number(row.contractmoney) * Number(row.exchangerate), 0) /
      10_000,
  )

/**
 * In milliseconds, with leap days left out.
 */
const year = 365 * 86_400_000
/**
 * A function and not a constant, so that a server running over New Year moves on to the new year.
 */
const thisYear = () => `${new Date().getFullYear()}`
/**
 * Compares the beginning of the text, so `period` may be a year such as 2025 or a month such as
 * 2025-03. A row with no date turns into a word like "undefined" and matches no period.
 */
const signedIn = (contracts: Row[], period: string) =>
  contracts.filter(({ signdate }) => `${signdate}`.startsWith(period))

/** What was aimed at: about as much as came. */
const targetOf = (amount: number, seed: number) =>
  Math.round((amount * (90 + new Random(seed).between(0, 25))) / 100 / 10) * 10 + 50

/**
 * The leading zero matters: a period ending in -1 would also match October, November and December.
 */
const months = Array.from({ length: 12 }, (_, index) => `${index + 1}`.padStart(2, '0'))

/**
 * Gives twelve points whatever the date; a month without contracts has 0. The label loses its
 * zero, so 03 is shown as 3.
 */
const byMonth = ({ contracts }: Figures): Point[] =>
  months.map((month) => ({
    name: `${Number(month)}`,
    value: amountOf(signedIn(contracts, `${thisYear()}-${month}`)),
  }))

/**
 * The place in the list is the seed, so the same amounts in the same order get the same targets on
 * each request. With 200 reached and 10 drawn, the target is 200 × 100 % rounded to tens, plus 50:
 * 250. Nothing reached still gives a target of 50.
 */
const withTargets = (points: Point[]): Point[] =>
  points.map(({ name, value }, index) => ({
    name,
    value: targetOf(value, index + 1),
    value2: value,
  }))

/**
 * Keeps the order of `staff`, on which the chart of targets relies when it takes the first six.
 */
const sellersOf = ({ staff }: Figures) =>
  staff.filter(({ role }) => role === 'salesperson' || role === 'salesManager')

/**
 * Keyed as records name countries, so China is found under CHINA and not CN.
 */
const countryNames = new Map(countries.map(({ code, name }) => [countryKey(code), name.zh]))

/**
 * Groups beyond `most` are dropped, not added up as a remainder, so the points may come to less
 * than the number of rows. Groups of equal size stay in the order in which they first appeared,
 * because the sort is stable.
 */
function countBy(rows: Row[], column: string, most = 6): Point[] {
  const groups = new Map<string, number>()
  for (const row of rows) {
    const name = `${row[column]}`
    groups.set(name, (groups.get(name) ?? 0) + 1)
  }
  return [...groups]
    .map(([name, value]) => ({ name, value }))
    .toSorted((a, b) => b.value - a.value)
    .slice(0, most)
}

/** One point for each seller, under his code and name. */
const ofSellers = (figures: Figures, rows: Row[], measure: (own: Row[]) => number): Point[] =>
  sellersOf(figures).map(({ code, name }) => ({
    name: `${code}|${name}`,
    value: measure(rows.filter(({ opcode }) => opcode === code)),
  }))

/**
 * Both ends belong to the range. Cutting the time off is what lets the last day in: "2025-03-31
 * 17:20:00" as a whole would sort after "2025-03-31".
 */
const within = (rows: Row[], column: string, { from, to }: { from: string; to: string }) =>
  rows.filter((row) => {
    const date = `${row[column]}`.slice(0, 10)
    return date >= from && date <= to
  })

/**
 * Asks for the mail of the whole staff at once; the points still come in the order of `staff`, and
 * users without mail get 0. One failing `mailsOf` fails the chart.
 */
const mailCounts = (
  { staff, mailsOf }: Figures,
  range: { from: string; to: string },
  isCounted: (mail: Row) => boolean = () => true,
): Promise<Point[]> =>
  Promise.all(
    staff.map(async (user) => {
      // '0' marks a mail that came in; sent ones drop out here.
      const received = (await mailsOf(user)).filter(({ in_out }) => in_out === '0')
      const mails = within(received, 'received_at', range).filter(isCounted)
      return { name: `${user.code}|${user.name}`, value: mails.length }
    }),
  )

/**
 * In the order of `value` and `value2` as `withTargets` fills them: target first.
 */
const targetSeries: Text[] = [
  { zh: '目标', en: 'Target' },
  { zh: '实际', en: 'Actual' },
]
const amount: Text = { zh: '合同金额（万元）', en: 'Contracts (10k CNY)' }

/** By the numbers under which the home page asks for them. */
export const charts: Record<number, Chart[]> = {
  1_000_001: [
    {
      moduleId: 100,
      type: 1,
      kind: 'ctBar',
      title: { zh: '新增客户', en: 'New customers' },
      points: (figures, range) =>
        ofSellers(figures, within(figures.customers, 'createdate', range), (own) => own.length),
    },
    {
      moduleId: 1700,
      type: 2,
      kind: 'ctBar',
      title: amount,
      points: (figures, range) =>
        ofSellers(figures, within(figures.contracts, 'signdate', range), amountOf),
    },
    {
      moduleId: 1600,
      type: 3,
      kind: 'ctBar',
      title: { zh: '报价单数', en: 'Quotations' },
      points: (figures, range) =>
        ofSellers(figures, within(figures.quotations, 'quoteddate', range), (own) => own.length),
    },
  ],
  2_000_001: [
    {
      moduleId: 200,
      type: 1,
      kind: 'ctBar',
      title: { zh: '收到邮件', en: 'Mails received' },
      points: (figures, range) => mailCounts(figures, range),
    },
    {
      moduleId: 200,
      type: 2,
      kind: 'ctBar',
      title: { zh: '其中回复', en: 'Replies among them' },
      // Only a subject that begins with "Re:", in capitals or not, is counted; "Fwd: Re:" is not.
      points: (figures, range) =>
        mailCounts(figures, range, ({ subject }) => /^re:/i.test(`${subject}`)),
    },
  ],
  300_001: [
    {
      moduleId: 100,
      type: 1,
      kind: 'ctFunnel',
      title: { zh: '商机转化', en: 'From customer to contract' },
      showLabel: true,
      // Looks at customers of the last 365 days and not at the range asked for. Each stage is
      // filtered from the one before, so the funnel can only narrow.
      points: ({ customers, quotations, contracts }) => {
        const since = formatDateTime(Date.now() - year).slice(0, 10)
        // A bill counts only if it was made no earlier than its customer. The times are compared
        // as text, which works while both put year, month and day first.
        const hasBillIn = (bills: Row[]) => (row: Row) =>
          bills.some(
            ({ custid, createtime }) => custid === row.id && `${createtime}` >= `${row.createdate}`,
          )
        const newOnes = customers.filter(({ createdate }) => `${createdate}` >= since)
        // Contracts count here too, so that a customer who signed without a quotation is not
        // missing from the last stage.
        const quoted = newOnes.filter(hasBillIn([...quotations, ...contracts]))
        return [
          { name: '新客户', value: newOnes.length },
          { name: '报价客户', value: quoted.length },
          { name: '签约客户', value: quoted.filter(hasBillIn(contracts)).length },
        ]
      },
    },
    {
      moduleId: 100,
      type: 2,
      kind: 'ctPie',
      title: { zh: '客户所在国家', en: 'Customers by country' },
      showLabel: true,
      // Grouped by the stored key first and named afterwards; a key without a name is shown as it
      // is.
      points: ({ customers }) =>
        countBy(customers, 'country').map(({ name, value }) => ({
          name: countryNames.get(name) ?? name,
          value,
        })),
    },
    {
      moduleId: 1700,
      type: 3,
      kind: 'ctPyramid',
      title: { zh: '合同金额分布（万元）', en: 'Contracts by amount (10k CNY)' },
      showLabel: true,
      points: ({ contracts }) => {
        // One rounded amount per contract, so a contract of 199,960 CNY becomes 20 and not 19.996.
        const amounts = signedIn(contracts, thisYear()).map((row) => amountOf([row]))
        // The lower limit belongs to the band and the upper one does not, so no contract is
        // counted twice: 10 falls into "10 - 20", and exactly 20 into "> 20".
        const above = (least: number, most = Infinity) =>
          amounts.filter((value) => value >= least && value < most).length
        return [
          { name: '> 20', value: above(20) },
          { name: '10 - 20', value: above(10, 20) },
          { name: '< 10', value: above(0, 10) },
        ]
      },
    },
    {
      moduleId: 1700,
      type: 4,
      kind: 'ctRadial',
      title: { zh: '合同运输方式', en: 'Contracts by mode of transport' },
      points: ({ contracts }) => countBy(signedIn(contracts, thisYear()), 'trafficmode'),
    },
  ],
  1_700_001: [
    {
      moduleId: 1700,
      type: 1,
      kind: 'ctColumn2',
      title: { zh: '各年合同金额（万元）', en: 'Contracts by year (10k CNY)' },
      series: targetSeries,
      showLabel: true,
      points: ({ contracts }) =>
        withTargets(
          [2, 1, 0].map((before) => {
            // Label and search period in one, running from two years ago to this year. It hides
            // the outer `year`, which is a length of time.
            const year = `${new Date().getFullYear() - before}`
            return { name: year, value: amountOf(signedIn(contracts, year)) }
          }),
        ),
    },
    {
      moduleId: 1700,
      type: 2,
      kind: 'ctBar2',
      title: { zh: '本年业务员目标（万元）', en: 'Targets of the sales staff this year (10k CNY)' },
      series: targetSeries,
      // The first six sellers in staff order, not the six best.
      points: (figures) =>
        withTargets(
          sellersOf(figures)
            .slice(0, 6)
            .map(({ code, name }) => ({
              name,
              value: amountOf(
                signedIn(figures.contracts, thisYear()).filter(({ opcode }) => opcode === code),
              ),
            })),
        ),
    },
    {
      moduleId: 1700,
      type: 3,
      kind: 'ctBar',
      title: { zh: '本年大客户（合同数）', en: 'Largest customers this year (contracts)' },
      series: [{ zh: '合同数', en: 'Contracts' }],
      showLabel: true,
      // Grouped by name, so customers of the same name would share a point.
      points: ({ contracts }) => countBy(signedIn(contracts, thisYear()), 'custname', 5),
    },
  ],
  1_700_002: [
    {
      moduleId: 1700,
      type: 1,
      kind: 'ctColumn',
      title: { zh: '本年各月合同金额（万元）', en: 'Contracts by month (10k CNY)' },
      series: [amount],
      points: byMonth,
    },
    {
      moduleId: 1700,
      type: 2,
      kind: 'ctLine',
      title: { zh: '本年累计（万元）', en: 'Contracts since January (10k CNY)' },
      // The running sum depends on the months coming in order. Months of 12.3 and 8.4 give 12.3
      // and 20.7; rounding again removes the tiny errors of adding decimals.
      points: (figures) => {
        let sum = 0
        // `getMonth` starts at 0, so June gives 6 and the line ends with the current month instead
        // of running on flat to December.
        const begun = new Date().getMonth() + 1
        return byMonth(figures)
          .slice(0, begun)
          .map(({ name, value }) => ({ name, value: round((sum += value)) }))
      },
    },
    {
      moduleId: 1700,
      type: 3,
      kind: 'ctArea',
      title: { zh: '本年各月合同数', en: 'Number of contracts by month' },
      points: ({ contracts }) =>
        months.map((month) => ({
          name: `${Number(month)}`,
          value: signedIn(contracts, `${thisYear()}-${month}`).length,
        })),
    },
  ],
}

/**
 * Points carry their name in Chinese only, so the English is kept here. The Chinese must match the
 * name in the point to the letter; a name changed above has to be changed here as well.
 */
const pointNames: Text[] = [
  { zh: '报价客户', en: 'Customers with quotations' },
  { zh: '签约客户', en: 'Customers with contracts' },
  { zh: '新客户', en: 'New customers' },
  { zh: '海运', en: 'By sea' },
  { zh: '空运', en: 'By air' },
  { zh: '铁路运输', en: 'By rail' },
]

/** All that people read in them. */
export const chartTexts: Text[] = [
  ...pointNames,
  ...Object.values(charts)
    .flat()
    .flatMap(({ title, series = [] }) => [title, ...series]),
]
