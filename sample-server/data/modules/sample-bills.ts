// The bills of the sample company: made out of nothing, or from those of another module.
import { currencies } from '../currencies.ts'
import { customers } from '../customers.ts'
import type { Row } from '../forms/form.ts'
import { findPartner, supplierPartner, type Partner } from '../partners.ts'
import { Random } from '../random.ts'
import { formatDateTime } from '../../texts.ts'
import type { ModuleId } from './catalogue.ts'
import { makeLines, productOf, toBoxes, toGoods, type Line } from './goods.ts'
import type { InPlace } from './imports.ts'
import { moduleOf } from './module.ts'

export const day = 24 * 3_600_000
/** The newest bills are of today, so that a list of the last seven days has some. */
export const today = new Date().setHours(0, 0, 0, 0)

/** Dates cross the wire with a time of day. */
export const dateAfter = (time: number, days: number, clock = '00:00:00') =>
  `${formatDateTime(time + days * day).slice(0, 10)} ${clock}`

/** As many of the customers as the bills are made for. */
export const billedCustomers = () => customers(200)

/** A bill before its module gives it the form that it has there. */
export interface Draft {
  id: number
  random: Random
  createdAt: number
  /** Whom it is made with: a customer, a supplier, or nobody. */
  partner: Partner | undefined
  /** What one unit of the partner's currency is worth in CNY. */
  rate: number
  /** The bill that it follows from. */
  source: Row
  goods: () => Row[]
  /** It belongs to the deal that can be followed from the inquiry to the payment: there nothing goes wrong. */
  isStory?: boolean
}

/** The bills of that deal. */
const story = new WeakSet<Row>()
export const tellStory = (bill: Row) => story.add(bill)
export const isStory = (bill: Row) => story.has(bill)

/** Where a module's sample bills come from. */
export type Origin = (moduleId: ModuleId) => Draft[]

const rateOf = (partner: Partner | undefined) =>
  currencies.find(({ code }) => code === partner?.currency)?.rate ?? 1

interface Series {
  count: number
  perDay: number
  /** How many days ago the last one was made; otherwise today. */
  endedBefore?: number
  /** The bill that the story begins with, and how many days ago that was. */
  story?: { id: number; daysAgo: number }
  /** Without customers: goods that are moved or counted. */
  isInternal?: boolean
  lines?: (id: number, rate: number) => Line[]
  /** What the goods are packed in stands beside them. */
  withPacking?: true
}

/** Bills of the last years, up to today, which follow from nothing. */
export const series =
  ({
    count,
    perDay,
    endedBefore = 0,
    story: told,
    isInternal,
    lines,
    withPacking,
  }: Series): Origin =>
  (moduleId) => {
    const buyers = billedCustomers()
    return Array.from({ length: count }, (_, index) => {
      const id = index + 1
      const random = new Random(moduleId + id)
      const partner = isInternal ? undefined : random.pickEarly(buyers)
      const isStory = id === told?.id
      const days = isStory ? told.daysAgo : endedBefore + Math.floor((count - id) / perDay)
      const madeAt = today - days * day + (8 + (id % perDay)) * 3_600_000
      const createdAt = Math.min(madeAt, Date.now())
      const rate = rateOf(partner)
      const goods = () => {
        const rows = (lines?.(id, rate) ?? makeLines({ id, rate, seed: moduleId })).map(toGoods)
        return withPacking ? [...rows, ...rows.map((row) => toBoxes(row))] : rows
      }
      return { id, random, createdAt, partner, rate, source: {}, goods, isStory }
    })
  }

interface Successors {
  /** How long after the other bill; below 0: what came before it, such as the inquiry that a contract began with. */
  days: number
  /** Makes a bill of its own for the goods of each supplier, who then is the partner. */
  perSupplier?: boolean
  /** Nobody outside the company has to do with it. */
  isInternal?: boolean
  when?: (source: Row) => boolean
  /** What follows in place of the goods. */
  inPlace?: InPlace
  /** Makes a second bill so many days later, for what the goods are packed in. Until then that is still to be had. */
  packingAfter?: number
}

/** What is older has long been finished and forgotten. */
const firstFollowedDay = today - 100 * day

/** Bills that follow from those of another module: what both know by the same name goes along. */
export const after =
  (
    sourceId: ModuleId,
    { days, perSupplier, isInternal, when = () => true, inPlace, packingAfter }: Successors,
  ): Origin =>
  (moduleId) => {
    const module = moduleOf(sourceId)
    if (!module) throw new Error(`Module ${moduleId} follows from ${sourceId}, which has no data`)
    const goodsOf = module.tables.product ?? (() => [])
    const followUps = module
      .makeRecords()
      .filter((row) => isApproved(row) && when(row))
      .flatMap((source) => {
        const madeAt = Date.parse(`${source[module.timeField]}`.replace(' ', 'T'))
        const createdAt = madeAt + days * day
        const isStory = story.has(source)
        if (createdAt > Date.now() || (madeAt < firstFollowedDay && !isStory)) return []
        const rows = inPlace ? goodsOf(source).flatMap<Row>((row) => inPlace(row)) : goodsOf(source)
        const draft = {
          source,
          isStory,
          createdAt,
          partner: isInternal ? undefined : findPartner(Number(source.custid)),
          goods: () => rows,
        }
        if (packingAfter !== undefined && createdAt + packingAfter * day <= Date.now()) {
          return [draft, { ...draft, goods: () => rows.map((row) => toBoxes(row)) }]
        }
        if (!perSupplier) return [draft]
        return [...new Set(rows.map(supplierOf))].map((supplierId) => ({
          ...draft,
          partner: supplierPartner(supplierId),
          goods: () => rows.filter((row) => supplierOf(row) === supplierId),
        }))
      })
    return followUps.toSorted(byDate).map((draft, index) => ({
      ...draft,
      id: index + 1,
      random: new Random(moduleId + index + 1),
      rate: rateOf(draft.partner),
    }))
  }

const supplierOf = (row: Row) => productOf(row)?.supplierId ?? 0

const byDate = (a: { createdAt: number }, b: { createdAt: number }) => a.createdAt - b.createdAt

/** What was broken off leads to nothing. */
const isApproved = ({ status, approvestatus, execstatus }: Row) =>
  status !== '1' && Number(approvestatus) > 1 && execstatus !== '3'
