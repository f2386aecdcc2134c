import { existing, Refusal } from '../calls.ts'
import type { Field } from '../data/forms/form.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { authorityOf, modulesOf } from '../data/rights.ts'
import { manages, users, type User } from '../data/users.ts'

/** What has a number below 100 belongs to other modules, and needs no right of its own. */
export const mayOpen = ({ role }: User, { moduleId }: BillModule) =>
  moduleId < 100 || modulesOf(role).includes(moduleId)

export const hasRight = (user: User, code: number) =>
  Object.values(authorityOf(user)).some((codes) => codes.includes(code))

/** Whether a user may change the records of a module, or make this one: each kind has a right of its own. */
export function mayEdit(user: User, module: BillModule, row?: Row): boolean {
  const { editRight, alsoEditedWith = [], kinds } = module
  if (!kinds) return [editRight, ...alsoEditedWith].some((right) => hasRight(user, right))
  if (!row) return kinds.rights.some((right) => hasRight(user, right))
  return hasRight(user, kinds.rights[Number(row[kinds.field] ?? 0)] ?? editRight)
}

/** Ends a request of somebody who may not make it. */
export function refuse(): never {
  throw new Refusal(403, { zh: '您没有此操作的权限', en: 'You may not do this' })
}

export function requireRight(user: User, right: number) {
  if (!hasRight(user, right)) refuse()
}

export const mayUseField = (user: User, { right }: Field) => !right || hasRight(user, right)

export const findUser = (code: string) =>
  existing(
    users.find((user) => user.code.toLowerCase() === code.toLowerCase()),
    `用户 ${code}`,
    `user ${code}`,
  )

/** The user himself or one whom he manages: of nobody else does he see what is theirs alone. */
export function findManaged(user: User, code: string): User {
  const found = findUser(code)
  if (found === user || manages(user, found)) return found
  throw new Refusal(403, {
    zh: '没有查看此人员数据的权限',
    en: 'You may not see what belongs to this person',
  })
}

/** Whose records a user finds in a module. Those who only look things up there work for all sellers. */
export function seenOwners(user: User, module: BillModule): (code: unknown) => boolean {
  if (module.isShared || user.scope === 'all' || !mayEdit(user, module)) return () => true
  const codes = users.filter((other) => other === user || manages(user, other))
  const seen = new Set<unknown>(codes.map(({ code }) => code))
  return (code) => seen.has(code)
}

/** Which records a user finds in a module: also those that he is to carry out. */
export function seenRecords(user: User, module: BillModule): (row: Row) => boolean {
  const isSeen = seenOwners(user, module)
  return ({ opcode, taskexecopcode }) =>
    isSeen(opcode) || (!!taskexecopcode && `${taskexecopcode}`.split(';').some(isSeen))
}

/** Whose records a list shows, of those that the user finds. */
export function askedOwners(asked: unknown[]) {
  const codes = new Set(asked)
  return (code: unknown) => !codes.size || codes.has(code)
}

export function hiddenColumns(user: User, fields: Field[]): string[] {
  return fields.filter((field) => !mayUseField(user, field)).map(({ name }) => name.toLowerCase())
}

export function without(row: Row, columns: string[]): Row {
  if (!columns.length) return row
  return Object.fromEntries(Object.entries(row).filter(([name]) => !columns.includes(name)))
}
