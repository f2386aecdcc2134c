import { editModes } from '@/core/edit-modes'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { PickOption } from '@/ui/sheets'

interface Marked extends PickOption {
  edit_mode: (typeof editModes)[keyof typeof editModes]
  /** Below 1 until the server has it. */
  id: number
  /** A group may have the same key as a user. */
  isGroup?: boolean
}

interface ShareLimits {
  /** They see only the modules listed. Users see all. */
  moduleisnotall: boolean
  editctinfo: boolean
}

/** A user, or a group of users, whom a customer is shared with. */
export interface ShareMember extends Marked, ShareLimits {
  isGroup: boolean
  /** What the server takes it for: it may know several kinds of groups. */
  membertype: number
  /** Of a group its key counts, of a user his code; the other one goes back as the server has sent it. */
  usergroupid: unknown
  opcode: unknown
  modules: Marked[]
  /** What was chosen here, not by somebody else. */
  chosen: Partial<ShareLimits>
}

export const isKept = ({ edit_mode }: Marked) => edit_mode !== editModes.removed
export const isMarked = ({ edit_mode }: Marked) => edit_mode !== editModes.asBefore

type Identity = Pick<Marked, 'key' | 'isGroup'>

export const isSameOne = (one: Identity, other: Identity) =>
  one.isGroup === other.isGroup && one.key === other.key

export function markChanged(entry: Marked) {
  if (entry.edit_mode !== editModes.added) entry.edit_mode = editModes.changed
}

export function setLimits(member: ShareMember, limits: Partial<ShareLimits>) {
  Object.assign(member, limits)
  Object.assign(member.chosen, limits)
  markChanged(member)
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
    edit_mode: editModes.asBefore,
    id: Number(id),
    key,
    text: nameOf({ key, isGroup }),
    isGroup,
    membertype: Number(membertype ?? GROUP),
    usergroupid: usergroupid ?? null,
    opcode: opcode ?? null,
    chosen: {},
    moduleisnotall: isTrue(moduleisnotall),
    editctinfo: isTrue(editctinfo),
    modules: own.map((module) => ({
      edit_mode: editModes.asBefore,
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
    if (members.some((one) => isKept(one) && isSameOne(one, { key, isGroup }))) continue
    members.push({
      edit_mode: editModes.added,
      id: nextId(members),
      key,
      text,
      isGroup,
      membertype: isGroup ? GROUP : USER,
      usergroupid: isGroup ? Number(key) : null,
      opcode: isGroup ? null : key,
      chosen: {},
      moduleisnotall: false,
      editctinfo: false,
      modules: [],
    })
  }
}

export function addModules(member: ShareMember, chosen: readonly PickOption[]) {
  for (const { key, text } of chosen) {
    member.modules.push({ edit_mode: editModes.added, id: 0, key, text })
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
  const { edit_mode, id, membertype, usergroupid, opcode, modules } = member
  const whose = { custid, membertype, usergroupid }
  const newId = nextId(modules)
  return {
    edit_mode,
    fields: {
      edit_mode,
      id,
      ...whose,
      opcode,
      moduleisnotall: member.moduleisnotall ? '1' : '0',
      editctinfo: member.editctinfo ? '1' : '0',
    },
    detail: modules.filter(isMarked).map((module) => ({
      edit_mode: module.edit_mode,
      fields: {
        edit_mode: module.edit_mode,
        id: module.edit_mode === editModes.added ? newId : module.id,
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
  if (edit_mode === editModes.added) return `${translateKey('customer.add_share')}:${who}`
  if (edit_mode === editModes.removed) return `${translateKey('customer.delete_share')}:${who}`
  return ''
}

/**
 * The user's changes, put into what the server has by now: others may have shared the same customer meanwhile.
 * `mayBeStored`: the server may have taken the changes already, and then knows what was added by another id.
 */
export const carryMembers = (
  members: readonly ShareMember[],
  stored: readonly ShareMember[],
  { mayBeStored }: { mayBeStored: boolean },
) =>
  carry(members, stored, mayBeStored, (known, { chosen, modules: own }) => {
    const modules = carry(own, known.modules, mayBeStored, (module) => module)
    const isSame =
      (chosen.moduleisnotall ?? known.moduleisnotall) === known.moduleisnotall &&
      (chosen.editctinfo ?? known.editctinfo) === known.editctinfo &&
      !modules.some(isMarked)
    return isSame ? known : { ...known, ...chosen, chosen, modules, edit_mode: editModes.changed }
  })

function carry<Entry extends Marked>(
  entries: readonly Entry[],
  stored: readonly Entry[],
  mayBeStored: boolean,
  merge: (known: Entry, entry: Entry) => Entry,
): Entry[] {
  const changed = entries.filter(isMarked)
  // What was added and taken out again says nothing of what somebody else has added.
  const counts = (entry: Entry) => mayBeStored || isKept(entry) || entry.id > 0
  const unknown = changed.filter(
    (entry) => !stored.some(({ id }) => id === entry.id) && counts(entry),
  )
  const changes = stored.map(
    (known) =>
      changed.find(({ id }) => id === known.id) ??
      unknown.findLast((entry) => isSameOne(entry, known)),
  )
  const carried = stored.map((known, index) => {
    const change = changes[index]
    if (!change) return known
    return isKept(change) ? merge(known, change) : { ...known, edit_mode: editModes.removed }
  })
  const added = changed.filter(({ edit_mode }) => edit_mode === editModes.added)
  return [...carried, ...added.filter((entry) => !changes.includes(entry))]
}
