import type { OrganizationUnit } from './organization'

/** A company or a department with what belongs to it. */
export interface OrganizationNode<Member> extends OrganizationUnit {
  members: Member[]
  departments: OrganizationNode<Member>[]
}

/** A line of the tree as it shows. */
export type OrganizationRow<Member> = { depth: number } & (
  | { node: OrganizationNode<Member>; isOpen: boolean }
  | { member: Member }
)

/** Whoever belongs to no department below a company is left out, and so is what holds nobody. */
export function buildOrganizationTree<Member>(
  units: readonly OrganizationUnit[],
  members: readonly Member[],
  departmentOf: (member: Member) => number,
) {
  const placed = new Set<number>()
  const toNodes = (siblings: readonly OrganizationUnit[]): OrganizationNode<Member>[] =>
    siblings
      .filter(({ id }) => !placed.has(id) && placed.add(id))
      .map((unit) => ({
        ...unit,
        members:
          unit.kind === 'department'
            ? members.filter((member) => departmentOf(member) === unit.id)
            : [],
        departments: toNodes(
          units.filter(({ kind, parentId }) => kind === 'department' && parentId === unit.id),
        ),
      }))
      .filter((node) => node.members.length + node.departments.length > 0)
  return toNodes(units.filter(({ kind }) => kind === 'company'))
}

/** The lines from the top down, as far as they don't lie below a closed one. */
export function listOrganizationRows<Member>(
  nodes: readonly OrganizationNode<Member>[],
  { isOpen, departmentsFirst = false }: OrganizationRowOptions<Member>,
  depth = 0,
): OrganizationRow<Member>[] {
  return nodes.flatMap((node) => {
    if (!isOpen(node)) return [{ node, depth, isOpen: false }]
    const members = node.members.map((member) => ({ member, depth: depth + 1 }))
    const options = { isOpen, departmentsFirst }
    const departments = listOrganizationRows(node.departments, options, depth + 1)
    const below = departmentsFirst ? [...departments, ...members] : [...members, ...departments]
    return [{ node, depth, isOpen: true }, ...below]
  })
}

interface OrganizationRowOptions<Member> {
  isOpen: (node: OrganizationNode<Member>) => boolean
  departmentsFirst?: boolean
}
