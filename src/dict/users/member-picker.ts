import { markRaw } from 'vue'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { PickOption } from '@/ui/sheets'
import { Selection } from '@/ui/sheets/selection'
import { loadOrganizationData, type OrganizationUnit, type OrganizationUser } from './organization'
import { buildOrganizationTree, type OrganizationNode } from './organization-tree'
import { limitMembers, type MemberScope } from './member-scope'

/** What the tree shows of a user. */
type Member = Pick<OrganizationUser, 'code' | 'name' | 'englishName' | 'pinyin'>

type MemberNode = OrganizationNode<OrganizationUser>

export interface MemberPickerOptions extends MemberScope {
  /** The chosen users: their codes and names. */
  selection?: readonly PickOption[]
  multiple?: boolean
}

/** The company's tree of users, and who is chosen in it. */
export class MemberPicker extends Model {
  searchText = ''
  /** The companies with everybody who may be chosen and fits the search. */
  organizations: readonly MemberNode[] = []
  /** Who was chosen and is not among them (he may have left), so that the user can drop him. */
  formerMembers: readonly Member[] = []
  /** Those who belong to no department. */
  otherMembers: readonly OrganizationUser[] = []
  readonly selection: Selection<Member>
  private units: readonly OrganizationUnit[] = []
  /** Missing until they have come. */
  private members: readonly OrganizationUser[] | undefined
  private loading: Promise<void> | undefined

  constructor(readonly options: MemberPickerOptions = {}) {
    super()
    this.selection = new Selection(
      ({ code }) => [code.toLowerCase()],
      options.selection?.map(toMember),
    )
  }

  get chosenOptions(): PickOption[] {
    return this.selection.chosenItems.map(({ code, name }) => ({ key: code, text: name }))
  }

  get shownMembers(): readonly Member[] {
    const { formerMembers, organizations, otherMembers } = this
    return [...formerMembers, ...organizations.flatMap(membersOf), ...otherMembers]
  }

  load() {
    return (this.loading = this.loadMembers())
  }

  /** Also those who are still on their way. */
  async selectAll() {
    // Who isn't there for a failure can't be chosen.
    await this.loading?.catch(debugLog)
    this.selection.selectAll(this.shownMembers)
  }

  choose(member: Member) {
    if (this.options.multiple) this.selection.toggle(member)
    else this.selection.chooseOnly(member)
  }

  private async loadMembers() {
    const { units, users } = await loadOrganizationData()
    const members = await limitMembers(users, this.options)
    this.units = markRaw(units)
    const { inDepartments } = this.options
    this.members = markRaw(inDepartments ? this.buildTree(members).flatMap(membersOf) : members)
    this.searchMembers(this.searchText)
  }

  searchMembers(text: string) {
    this.searchText = text
    const { members } = this
    if (!members) return
    const wanted = text.trim().toLowerCase()
    const fits = ({ name, pinyin, code, englishName }: Member) =>
      [name, pinyin, code, englishName].some((part) => part.toLowerCase().includes(wanted))
    const found = members.filter(fits)
    const tree = this.buildTree(found)
    const placed = new Set(tree.flatMap(membersOf))
    this.organizations = markRaw(tree)
    this.otherMembers = markRaw(found.filter((member) => !placed.has(member)))
    this.formerMembers = markRaw(this.findFormerMembers(members).filter(fits))
  }

  isAllSelected(node: MemberNode) {
    return this.selection.areAllChosen(membersOf(node))
  }

  toggleNode(node: MemberNode) {
    if (this.isAllSelected(node)) this.selection.selectNone(membersOf(node))
    else this.selection.selectAll(membersOf(node))
  }

  private buildTree(members: readonly OrganizationUser[]) {
    return buildOrganizationTree(this.units, members, ({ organizationId }) => organizationId)
  }

  private findFormerMembers(members: readonly OrganizationUser[]) {
    const { multiple, selection = [] } = this.options
    if (!multiple) return []
    const present = new Set(members.map(({ code }) => code.toLowerCase()))
    return selection.filter(({ key }) => !present.has(key.toLowerCase())).map(toMember)
  }
}

const toMember = ({ key, text }: PickOption): Member => ({
  code: key,
  name: text,
  englishName: '',
  pinyin: '',
})

function membersOf({ members, departments }: MemberNode): OrganizationUser[] {
  return [...members, ...departments.flatMap(membersOf)]
}
