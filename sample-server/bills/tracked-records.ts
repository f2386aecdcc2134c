import { Refusal } from '../calls.ts'
import { followUpKinds, ofContract, type FollowUpKind } from '../data/follow-ups.ts'
import type { Row } from '../data/modules/module.ts'
import { manages, users, type User } from '../data/users.ts'

/** What the operations of an approval lead to, by their numbers: from the first pair of statuses to the second. */
const reviews: Record<number, [from: string[], to: [approval: string, execution: string]]> = {
  1: [['00'], ['1', '0']],
  4: [['10'], ['2', '1']],
  5: [['21'], ['0', '0']],
  6: [['10'], ['0', '0']],
  9: [['22'], ['2', '1']],
  14: [['21'], ['2', '2']],
}

/** The approvals of a kind are known by its number behind this one. */
const approvals = 39_000_000

/** What people have written stays with the record; what belongs to its contract is that one's. */
function withContracts(records: Map<number, Row>, contracts: Row[]) {
  const followed = contracts.flatMap((contract): [number, Row][] => {
    const id = Number(contract.id)
    const row = records.get(id)
    const isOver = contract.status !== '0' || contract.execstatus === '3'
    return row && !isOver ? [[id, Object.assign(row, ofContract(contract))]] : []
  })
  return new Map(followed)
}

/** The follow-ups of one server, by their kinds. */
export class TrackedRecords {
  private readonly known = new Map<FollowUpKind, Map<number, Row>>()
  private readonly steps = new Map<string, Row[]>()

  constructor(private readonly contracts: () => Row[]) {}

  /** Contracts that have begun since wait there, too, and those that were broken off don't any more. */
  recordsOf(kind: FollowUpKind): Map<number, Row> {
    const known = this.known.get(kind)
    if (known && kind.source === 1) return known
    const records = known ?? new Map<number, Row>()
    const contracts = this.contracts()
    for (const row of kind.makeRecords(contracts)) {
      const id = Number(row.propertyid)
      if (!records.has(id)) records.set(id, row)
    }
    this.known.set(kind, records)
    return kind.source === 1 ? records : withContracts(records, contracts)
  }

  /** Those of the user and of whom he looks after, the newest first. */
  visibleTo(user: User, kind: FollowUpKind): Row[] {
    return [...this.recordsOf(kind).values()].toReversed().filter(({ opcode }) => {
      const owner = users.find(({ code }) => code === opcode)
      return owner === user || (!!owner && manages(user, owner))
    })
  }

  stepsOf(kind: FollowUpKind, row: Row): Row[] {
    const key = `${kind.id} ${row.propertyid}`
    const steps = this.steps.get(key) ?? kind.steps?.rowsOf(row) ?? []
    this.steps.set(key, steps)
    return steps
  }

  kindOfApproval(type: number) {
    return followUpKinds.find(({ id, isApproved }) => isApproved && approvals + id === type)
  }

  review(kind: FollowUpKind, ids: number[], operation: number): Row[] {
    const records = this.recordsOf(kind)
    const [from, [_approvestatus, _execstatus]] = reviews[operation] ?? [[], ['', '']]
    const rows = ids.map((id) => {
      const row = records.get(id)
      if (row && from.includes(`${row._approvestatus}${row._execstatus}`)) return row
      throw new Refusal(409, { zh: '状态已改变', en: 'The status has changed in the meantime' }, {})
    })
    return rows.map((row) => Object.assign(row, { _approvestatus, _execstatus }))
  }
}
