import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'

/** As the lists of marked customers are numbered. */
export const markKinds = { common: '0', attention: '1' } as const
type MarkKind = (typeof markKinds)[keyof typeof markKinds]

interface Mark {
  user: string
  cust_id: number
  kind: MarkKind
}

const marks = new WeakMap<Store, Mark[]>()

/** The customers that a user has marked for himself. */
export function marksOf(store: Store, user: User) {
  return (marks.get(store) ?? []).filter((mark) => mark.user === user.code)
}

export function setMark(store: Store, user: User, id: number, kind: MarkKind, isSet: boolean) {
  const others = (marks.get(store) ?? []).filter(
    (mark) => mark.user !== user.code || mark.cust_id !== id || mark.kind !== kind,
  )
  marks.set(store, isSet ? [{ user: user.code, cust_id: id, kind }, ...others] : others)
}
