import { markRaw } from 'vue'
import { Model } from '@/core/model'
import type { PickOption } from '@/ui/sheets'
import { loadOrganizationData, type OrganizationUnit, type OrganizationUser } from './organization'
import { limitMembers, type MemberScope } from './member-scope'

/** A company or a department with what belongs to it. */
export interface OrganizationNode extends OrganizationUnit {
  members: OrganizationUser[]
  departments: OrganizationNode[]
}

export interface MemberPickerOptions extends MemberScope {
  /** The chosen users: their codes and names. */
  selection?: readonly PickOption[]
  multiple?: boolean
}

/** The company's tree of users, and who is chosen in it. */
export class MemberPicker extends Model {
  searchText = ''
  private units: readonly OrganizationUnit[] = []
  private members: readonly OrganizationUser[] = []
  /** By the user's code in lower case. */
  private readonly selected: Map<string, PickOption>

  constructor(readonly options: MemberPickerOptions = {}) {
    super()
    const chosen = options.selection ?? []
    this.selected = new Map(chosen.map((option) => [option.key.toLowerCase(), option]))
  }

  /** The companies with everybody who may be chosen and fits the search. */
  get organizations(): OrganizationNode[] {
    const wanted = this.searchText.trim().toLowerCase()
    const found = this.members.filter(({ name, pinyin, code, englishName }) =>
      [name, pinyin, code, englishName].some((text) => text.toLowerCase().includes(wanted)),
    )
    return buildOrganizationTree(this.units, found)
  }

  get selection(): PickOption[] {
    return [...this.selected.values()]
  }

  get allSelected() {
    return this.members.length > 0 && this.members.every((member) => this.isSelected(member))
  }

  async load() {
    const { units, users } = await loadOrganizationData()
    this.members = markRaw(await limitMembers(users, this.options))
    this.units = markRaw(units)
  }

  searchMembers(text: string) {
    this.searchText = text
  }

  isSelected({ code }: OrganizationUser) {
    return this.selected.has(code.toLowerCase())
  }

  isAllSelected(node: OrganizationNode) {
    return membersOf(node).every((member) => this.isSelected(member))
  }

  /** A single choice takes the place of the one before. */
  toggleMember(member: OrganizationUser) {
    const selected = this.isSelected(member)
    if (!this.options.multiple) this.selectNone()
    this.select([member], !this.options.multiple || !selected)
  }

  toggleNode(node: OrganizationNode) {
    this.select(membersOf(node), !this.isAllSelected(node))
  }

  selectAll() {
    this.select(this.members, true)
  }

  selectNone() {
    this.selected.clear()
  }

  invertSelection() {
    for (const member of this.members) this.select([member], !this.isSelected(member))
  }

  private select(members: readonly OrganizationUser[], chosen: boolean) {
    for (const { code, name } of members) {
      const id = code.toLowerCase()
      if (!chosen) this.selected.delete(id)
      else if (!this.selected.has(id)) this.selected.set(id, { key: code, text: name })
    }
  }
}

function membersOf({ members, departments }: OrganizationNode): OrganizationUser[] {
  return [...members, ...departments.flatMap(membersOf)]
}

/** Whoever belongs to no department below a company is left out, and so is what holds nobody. */
function buildOrganizationTree(
  units: readonly OrganizationUnit[],
  members: readonly OrganizationUser[],
) {
  const placed = new Set<number>()
  const toNodes = (siblings: readonly OrganizationUnit[]): OrganizationNode[] =>
    siblings
      .filter(({ id }) => !placed.has(id) && placed.add(id))
      .map((unit) => ({
        ...unit,
        members:
          unit.kind === 'department'
            ? members.filter(({ organizationId }) => organizationId === unit.id)
            : [],
        departments: toNodes(
          units.filter(({ kind, parentId }) => kind === 'department' && parentId === unit.id),
        ),
      }))
      .filter((node) => node.members.length + node.departments.length > 0)
  return toNodes(units.filter(({ kind }) => kind === 'company'))
}
