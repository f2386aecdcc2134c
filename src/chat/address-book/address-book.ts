import { Model } from '@/core/model'
import type { OrganizationUnit } from '@/dict/users/organization'
import { buildOrganizationTree, listOrganizationRows } from '@/dict/users/organization-tree'
import { contactName, type ChatUser } from '../directory/contacts'
import type { ChatDirectory } from '../directory/directory'

/** The company's structure with the users, as far as one has opened it or searches in it. */
export class AddressBook extends Model {
  /** The nodes that are not as they were at first: companies closed, departments open, what a search finds open. */
  private toggled = new Set<number>()
  private text = ''

  constructor(private readonly directory: ChatDirectory) {
    super()
  }

  get searchText() {
    return this.text
  }

  set searchText(text: string) {
    this.text = text
    this.toggled.clear()
  }

  get rows() {
    const { organizations, users } = this.directory
    const found = users.filter((user) => this.isFound(user))
    const tree = buildOrganizationTree(organizations, found, ({ organize_id }) => organize_id)
    return listOrganizationRows(tree, {
      isOpen: (node) => this.isOpen(node),
      departmentsFirst: true,
    })
  }

  toggle({ id }: OrganizationUnit) {
    if (!this.toggled.delete(id)) this.toggled.add(id)
  }

  private isOpen({ id, kind }: OrganizationUnit) {
    const startsOpen = kind === 'department' || !!this.text
    return startsOpen !== this.toggled.has(id)
  }

  private isFound(user: ChatUser) {
    const wanted = this.text.trim().toLowerCase()
    return [user.name, user.code, contactName(user)].some((text) =>
      text.toLowerCase().includes(wanted),
    )
  }
}
