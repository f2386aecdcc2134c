import { Model } from '@/core/model'
import { contactName, type ChatOrganizationNode, type ChatUser } from '../directory/contacts'
import type { ChatDirectory } from '../directory/directory'

/** A line of the tree: a company, a department or somebody in it. */
export type AddressBookRow = { depth: number } & (
  | { node: ChatOrganizationNode; isOpen: boolean }
  | { user: ChatUser }
)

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

  get rows(): AddressBookRow[] {
    const { organizations, users } = this.directory
    const found = users.filter((user) => this.isFound(user))
    /** What nobody is in does not show. */
    const rowsOf = (node: ChatOrganizationNode, depth: number): AddressBookRow[] => {
      const isDepartment = node.organize_type === 'department'
      const below = [
        ...organizations
          .filter((child) => child.organize_type === 'department' && child.parent_id === node.id)
          .flatMap((child) => rowsOf(child, depth + 1)),
        // Who belongs to no department is no colleague to write to.
        ...found
          .filter(({ organize_id }) => isDepartment && organize_id === node.id)
          .map((user) => ({ user, depth: depth + 1 })),
      ]
      if (!below.length) return []
      const isOpen = this.isOpen(node)
      return [{ node, depth, isOpen }, ...(isOpen ? below : [])]
    }
    return organizations
      .filter(({ organize_type }) => organize_type === 'company')
      .flatMap((company) => rowsOf(company, 0))
  }

  toggle({ id }: ChatOrganizationNode) {
    if (!this.toggled.delete(id)) this.toggled.add(id)
  }

  private isOpen({ id, organize_type }: ChatOrganizationNode) {
    const startsOpen = organize_type === 'department' || !!this.text.trim()
    return startsOpen !== this.toggled.has(id)
  }

  private isFound(user: ChatUser) {
    const wanted = this.text.trim().toLowerCase()
    return [user.name, user.code, contactName(user)].some((text) =>
      text.toLowerCase().includes(wanted),
    )
  }
}
