import type { BillModule, Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'

const CUSTOMERS = 100
const IN_POOL = '2'

/** Somebody whom a customer is shared with: as the wire has it. */
export interface ShareMember {
  id: number
  custid: number
  /** 1 for a user, 0 for a group. */
  membertype: number
  usergroupid: number | null
  opcode: string | null
  /** "1": only the modules listed below. */
  moduleisnotall: string
  /** "1": he may change the customer, too. */
  editctinfo: string
  modules: { id: number; moduleid: number; modulename: string }[]
}

/** The departments whose people are in a group. */
const groupDepartments: Record<number, number[]> = { 1: [3, 4, 5, 6], 2: [7, 9] }

/** Which colleagues see customers that somebody else looks after. */
export class CustomerShares {
  private readonly byCustomer = new Map<number, ShareMember[]>()
  private lastId = 0

  membersOf(customerId: number): readonly ShareMember[] {
    return this.byCustomer.get(customerId) ?? []
  }

  replace(customerId: number, members: ShareMember[]) {
    this.byCustomer.set(customerId, members)
  }

  newId() {
    return ++this.lastId
  }

  /** Whether a customer, or what was made for him, is shown to the user because somebody shares him, or nobody has him. */
  shows(user: User, { moduleId }: BillModule, row: Row) {
    if (moduleId === CUSTOMERS && row.status === IN_POOL) return true
    const customerId = Number(moduleId === CUSTOMERS ? row.id : row.custid)
    return this.membersOf(customerId).some(
      (member) =>
        isIn(member, user) &&
        (moduleId === CUSTOMERS ||
          member.moduleisnotall !== '1' ||
          member.modules.some(({ moduleid }) => moduleid === moduleId)),
    )
  }

  lendsEditing(user: User, { id }: Row) {
    return this.membersOf(Number(id)).some(
      (member) => member.editctinfo === '1' && isIn(member, user),
    )
  }
}

const isIn = ({ membertype, opcode, usergroupid }: ShareMember, user: User) =>
  membertype === 1
    ? opcode === user.code
    : (groupDepartments[usergroupid ?? 0] ?? []).includes(user.departmentId)
