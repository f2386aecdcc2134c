import { isTrue, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { PickOption } from '@/ui/sheets'

/** What the next save does with an entry, by the numbers on the wire. */
export const marks = { unchanged: 0, added: 1, changed: 2, removed: 3 } as const

interface Marked extends PickOption {
  edit_mode: (typeof marks)[keyof typeof marks]
  /** Below 1 until the server has it. */
  id: number
}

/** A user, or a group of users, whom a customer is shared with. */
export interface ShareMember extends Marked {
  isGroup: boolean
  /** What the server takes it for: it may know several kinds of groups. */
  membertype: number
  /** They see only the modules listed. Users see all. */
  moduleisnotall: boolean
  editctinfo: boolean
  modules: Marked[]
}

export const isKept = ({ edit_mode }: Marked) => edit_mode !== marks.removed
export const isMarked = ({ edit_mode }: Marked) => edit_mode !== marks.unchanged

export function markChanged(entry: Marked) {
  if (entry.edit_mode !== marks.added) entry.edit_mode = marks.changed
}

/** New entries count downwards from -1. */
const nextId = (entries: readonly Marked[]) => Math.min(0, ...entries.map(({ id }) => id)) - 1

const USER = 1
const GROUP = 0

/** `modules`: those of all members; `nameOf`: what the company calls a user or a group. */
export function parseShareMember(
  { id, membertype, usergroupid, opcode, moduleisnotall, editctinfo }: JsonMap,
  modules: readonly JsonMap[],
  nameOf: (member: Pick<ShareMember, 'key' | 'isGroup'>) => string,
): ShareMember {
  const isGroup = Number(membertype) !== USER
  const key = textOf(isGroup ? usergroupid : opcode)
  const own = modules.filter((module) => isGroup && textOf(module.usergroupid) === key)
  return {
    edit_mode: marks.unchanged,
    id: Number(id),
    key,
    text: nameOf({ key, isGroup }),
    isGroup,
    membertype: Number(membertype ?? GROUP),
    moduleisnotall: isTrue(moduleisnotall),
    editctinfo: isTrue(editctinfo),
    modules: own.map((module) => ({
      edit_mode: marks.unchanged,
      id: Number(module.id),
      key: textOf(module.moduleid),
      text: textOf(module.modulename),
    })),
  }
}

export function addMembers(
  members: ShareMember[],
  chosen: readonly PickOption[],
  { isGroup }: Pick<ShareMember, 'isGroup'>,
) {
  for (const { key, text } of chosen) {
    if (members.some((one) => isKept(one) && one.isGroup === isGroup && one.key === key)) continue
    members.push({
      edit_mode: marks.added,
      id: nextId(members),
      key,
      text,
      isGroup,
      membertype: isGroup ? GROUP : USER,
      moduleisnotall: false,
      editctinfo: false,
      modules: [],
    })
  }
}

export function addModules(member: ShareMember, chosen: readonly PickOption[]) {
  for (const { key, text } of chosen) {
    member.modules.push({ edit_mode: marks.added, id: 0, key, text })
    markChanged(member)
  }
}

/** Everything that has changed goes at once. */
export function buildShareBody(customerId: number, members: readonly ShareMember[]): JsonMap {
  const changed = members.filter(isMarked)
  return {
    bill_id: customerId,
    is_share: members.length ? '1' : '0',
    data: changed.map((member) => toEntry(customerId, member)),
    log_info: changed.map(logOf).findLast(Boolean) ?? '',
  }
}

function toEntry(custid: number, member: ShareMember) {
  const { edit_mode, id, key, isGroup, membertype, modules } = member
  const whose = {
    custid,
    membertype,
    usergroupid: isGroup ? Number(key) : null,
  }
  const newId = nextId(modules)
  return {
    edit_mode,
    fields: {
      edit_mode,
      id,
      ...whose,
      opcode: isGroup ? null : key,
      moduleisnotall: member.moduleisnotall ? '1' : '0',
      editctinfo: member.editctinfo ? '1' : '0',
    },
    detail: modules.filter(isMarked).map((module) => ({
      edit_mode: module.edit_mode,
      fields: {
        edit_mode: module.edit_mode,
        id: module.edit_mode === marks.added ? newId : module.id,
        ...whose,
        moduleid: Number(module.key),
        modulename: module.text,
      },
    })),
  }
}

function logOf({ edit_mode, isGroup, text }: ShareMember) {
  const who = isGroup
    ? translateKey('customer.user_group')
    : `${translateKey('customer.user')}${text}`
  if (edit_mode === marks.added) return `${translateKey('customer.add_share')}:${who}`
  if (edit_mode === marks.removed) return `${translateKey('customer.delete_share')}:${who}`
  return ''
}

/**
 * What is left to save of the user's changes when the server may have taken them already. An entry that it has added is
 * known there by another id.
 */
export const carryMembers = (members: readonly ShareMember[], stored: readonly ShareMember[]) =>
  carry(members, stored, (member, known) => {
    const modules = carry(member.modules, known.modules, (module) => module)
    const isSame =
      known.moduleisnotall === member.moduleisnotall &&
      known.editctinfo === member.editctinfo &&
      !modules.some(isMarked)
    return { ...member, modules, edit_mode: isSame ? marks.unchanged : marks.changed }
  })

function carry<Entry extends Marked>(
  entries: readonly Entry[],
  stored: readonly Entry[],
  compare: (entry: Entry, known: Entry) => Entry,
): Entry[] {
  return entries.flatMap((entry) => {
    const known = stored.find(({ key }) => key === entry.key)
    if (!isMarked(entry)) return [entry]
    // Who was taken out and put in again has nothing left of what he had before.
    const removed = entries.find((other) => !isKept(other) && other.key === entry.key)
    if (!known || (removed && removed !== entry)) return isKept(entry) ? [entry] : []
    const own = { ...entry, id: known.id }
    return [isKept(entry) ? compare({ ...own, edit_mode: marks.unchanged }, known) : own]
  })
}
