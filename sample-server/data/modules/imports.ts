import type { Text } from '../../texts.ts'
import type { Row } from '../forms/form.ts'
import type { ModuleId } from './catalogue.ts'

/** It is told which parts the specification of the goods lists. */
export type InPlace = (goods: Row, parts?: Row[]) => Row | Row[]

/** What a bill can take over from other records: those of a module, or the rows below them. */
export interface Import {
  /** The number by which the app starts it. */
  kind: number
  /** By which the app asks whom it can take, if that doesn't follow from the kind. */
  detail?: number
  from: ModuleId
  /** The records are asked for by their guids. */
  isByGuid?: true
  /** From the suppliers among the customers: whoever buys may know them, and need not open the module. */
  ofSuppliers?: true
  /** The table that the rows come from, if it isn't the head with its goods. */
  table?: string
  /** The catalogue of the table that they go into, if it isn't the one that follows from that. */
  target?: number
  /**
   * By the fields that are filled: the field of the source. Goods and heads of bills have whatever both call the same
   * besides.
   */
  fields?: Record<string, string>
  goods?: Record<string, string>
  /** What the goods that come tell of their bill. */
  toldByGoods?: (goods: Row[]) => Row
  /** Fields of the head that stay as they are although both know them. */
  except?: string
  /** Of the goods comes what they cost the company, and not what others pay: the bill works out its price. */
  isBought?: true
  /** What else goes along with the head. */
  with?: ('cost' | 'sums' | 'fee' | 'files')[]
  /** Only as many of the goods as the bills of these modules have left. */
  leftBy?: ModuleId[]
  /** What comes in place of each row of goods. It needs a guid of its own, by which it is counted. */
  inPlace?: InPlace
  /** Of that comes no more than the bills of these modules have left of it for the contract. */
  within?: ModuleId[]
  /** The app says which other import brings the goods: it depends on the bill. */
  isFed?: true
  /** Such another one. It takes single goods, and nobody is offered it. */
  isFeeding?: true
  /** Filled fields that no two rows may have in common. */
  unique?: string[]
  caption?: Text
  /** By this the bill knows what it was made from. */
  event?: number
  /** What the menu is called that starts it in the source's module. */
  menu?: string
}

/** Fields that have the same name on both sides. */
export const same = (...names: string[]) => Object.fromEntries(names.map((name) => [name, name]))

/** By which goods know those of the contract that they are for. */
export const soldGoods = { ...same('contractno', 'contractid'), contractproductid: 'id' }

/** Whoever sees to it that sold goods are there: what one of them has taken on isn't left for the others. */
export const suppliedBy: ModuleId[] = [1801, 2000, 2101]

/** What a task asks for is either made or bought. */
export const plannedByTask = { from: 1801, leftBy: [2000, 2101] } satisfies Partial<Import>
