import { textOf, type JsonMap } from '@/core/json'
import type { BillModule, RecordKind } from './module'

type Kinds = Pick<BillModule, 'kinds'>

/** Of which kind a record is; undefined where its module has only one. */
export const kindOf = ({ kinds = [] }: Kinds, record: JsonMap) =>
  kinds.find(({ values }) =>
    Object.entries(values).every(([name, value]) => textOf(record[name]) === `${value}`),
  ) ?? kinds[0]

/** A kind by its name; the first where nobody asks for one. */
export const findKind = ({ kinds = [] }: Kinds, name?: string) =>
  kinds.find((kind) => kind.name === name) ?? kinds[0]

/** The right to make a new record: that of its kind, if there are any. */
export const addRightOf = ({ add_right }: Pick<BillModule, 'add_right'>, kind?: RecordKind) =>
  kind ? kind.right : add_right
