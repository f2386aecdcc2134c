/*
 * Keeps the company's files and directories as one flat list in memory, in which `parent_id` makes
 * the tree. `list` shows a box or the content of a directory, and `listTree` walks down from
 * there. Whoever wants a single entry goes through `find`, which also checks that the user may see
 * it. Deleting is a mark, `deletedBy`: such entries stay in the list, and `live` leaves them out.
 * `toWire` turns an entry into what the app receives, including what the asking user may do with
 * it.
 */
import { extname } from 'node:path'
import { refuse, requireRight } from '../bills/rights.ts'
import { existing, malformedField } from '../calls.ts'
import { customers } from '../data/customers.ts'
import { fileKinds, libraryFiles, type LibraryEntry } from '../data/library-files.ts'
import { manages, nameOfUser, users, type User } from '../data/users.ts'

/** What it takes to do something with the company's files. */
export const rights = {
  upload: 70101,
  remove: 70103,
  addDirectory: 70105,
  move: 70108,
  recycle: 70109,
  distribute: 70113,
  addToCompany: 70114,
}

/**
 * Relies on the order of the numbers: each kind of directory must stay below `fileKinds.file`.
 */
export const isDirectory = ({ kind }: LibraryEntry) => kind < fileKinds.file
export const isOwn = ({ owner, creator }: LibraryEntry, { code }: User) =>
  [owner, creator].includes(code)

/** The company's files: who sees which, and what he may do with them. */
export class Library {
  /**
   * A deep copy, so that changes stay within this library and another one starts from the same
   * sample entries.
   */
  private entries = structuredClone(libraryFiles) as LibraryEntry[]

  /** What a box shows at its top, or what lies in a directory. */
  list(user: User, owner: User, box: number, parentId: number): LibraryEntry[] {
    // Within a directory `box` and `owner` play no part. `find` checks the parent for `user`, and
    // its entries need no check of their own, because sight is passed down from the parent.
    if (parentId > 0) {
      const parent = this.find(parentId, user)
      return this.live.filter(({ parent_id }) => parent_id === parent.id)
    }
    const top = this.live.filter((entry) => !entry.parent_id)
    const isOwned = (entry: LibraryEntry) => entry.owner === owner.code
    switch (box) {
      // Unlike boxes 1 to 5, this one takes files from any depth: the owner's hundred last edited,
      // newest first.
      case 0:
        return this.live
          .filter((entry) => !isDirectory(entry) && isOwned(entry))
          .toSorted((a, b) => b.edited_at.localeCompare(a.edited_at))
          .slice(0, 100)
      case 1:
        return top.filter(({ kind }) => kind === fileKinds.companyDirectory)
      case 2:
        return top.filter((entry) => entry.kind === fileKinds.ownDirectory && isOwned(entry))
      case 3:
        return top.filter(({ sharedWith }) => sharedWith?.includes(owner.code))
      case 4:
        return top.filter((entry) => entry.tray === 'inbox' && isOwned(entry))
      case 5:
        return top.filter((entry) => entry.tray === 'quick' && isOwned(entry))
      case 6:
        // Deleted entries are missing from `live`, so this box and the next read `entries`,
        // whatever the level.
        return this.entries.filter(({ deletedBy }) => deletedBy === owner.code)
      case 7:
        // The right is asked of `user`, who makes the call; the other boxes don't look at him.
        requireRight(user, rights.recycle)
        return this.entries.filter(({ deletedBy }) => deletedBy)
      default:
        throw malformedField('kind', { zh: ' 0 到 7', en: 'from 0 to 7' })
    }
  }

  /** All that a user could find by going through a tree of directories. */
  listTree(user: User, tree: number) {
    // 0 stands for the boxes 1, 2 and 3 together, so box 0 can't be asked for here.
    const trees = tree ? [tree] : [1, 2, 3]
    const found: LibraryEntry[] = []
    const collect = (entries: LibraryEntry[]) => {
      for (const entry of entries) {
        found.push(entry)
        // Goes down at once, so a directory comes right before its content. This ends only as long
        // as no directory lies within itself.
        if (isDirectory(entry)) collect(this.live.filter(({ parent_id }) => parent_id === entry.id))
      }
    }
    for (const box of trees) collect(this.list(user, user, box, 0))
    return found
  }

  find(id: number | null | undefined, user: User): LibraryEntry {
    // Searches deleted entries too. A null or undefined id matches none.
    const stored = this.entries.find((other) => other.id === id)
    const entry = existing(stored, `文件 ${id}`, `file ${id}`)
    if (!this.maySee(entry, user)) refuse()
    return entry
  }

  /**
   * Climbs to the top by recursion: `a.pdf` in `Photos` in `Sales` gives `Sales/Photos/a.pdf`. An
   * entry whose parent isn't found starts the path.
   */
  pathOf(entry: LibraryEntry): string {
    const parent = this.entries.find(({ id }) => id === entry.parent_id)
    return parent ? `${this.pathOf(parent)}/${entry.name}` : entry.name
  }

  /**
   * `isOpen` lets others add. Administrators get no exception here, unlike in `mayChange`.
   */
  mayAddTo(directory: LibraryEntry, user: User) {
    return isDirectory(directory) && (isOwn(directory, user) || !!directory.isOpen)
  }

  mayChange(entry: LibraryEntry, user: User) {
    return isOwn(entry, user) || user.role === 'administrator'
  }

  add(values: Omit<LibraryEntry, 'id' | 'deletedBy' | 'deletedAt'>) {
    // Deleted entries count as well, so their ids aren't given out again: after 3, 8 and 5 comes
    // 9. The list must not be empty, since the maximum of nothing is -Infinity.
    const id = Math.max(...this.entries.map((entry) => entry.id)) + 1
    const entry = { ...values, id, deletedBy: '', deletedAt: '' }
    this.entries.push(entry)
    return entry
  }

  toWire(entry: LibraryEntry, user: User, { fullPath = false } = {}) {
    // The underscored fields are taken out only to keep them off the wire; owner, creator and
    // editor return below under other names.
    const { owner, creator, editor, tray: _tray, sharedWith: _with, isOpen: _open, ...file } = entry
    const { deletedBy, deletedAt, ...plain } = file
    const mayChange = this.mayChange(entry, user)
    return {
      ...plain,
      customer_name: customers(entry.customer_id).at(-1)?.shortName ?? '',
      owner_code: owner,
      owner_name: nameOfUser(owner),
      created_by: creator,
      creator_name: nameOfUser(creator),
      edited_by: editor,
      editor_name: nameOfUser(editor),
      deleted_by: deletedBy || null,
      deleted_at: deletedAt || null,
      extension: isDirectory(entry) ? '' : extname(entry.name),
      status: deletedBy ? '1' : '0',
      path: fullPath ? this.pathOf(entry) : null,
      can_add: this.mayAddTo(entry, user),
      can_update: mayChange,
      can_delete: mayChange,
    }
  }

  private get live() {
    return this.entries.filter(({ deletedBy }) => !deletedBy)
  }

  /** What lies in a directory belongs to whoever sees the directory. */
  private maySee(entry: LibraryEntry, user: User): boolean {
    // From the cheapest test to the dearest: the entry itself, whom it is shared with, whether the
    // user manages its owner, and last the same questions for the parent. A file deep in a company
    // directory is thus visible to everybody. At the top, with no parent left, the answer is no.
    if (entry.kind === fileKinds.companyDirectory || isOwn(entry, user)) return true
    if (entry.sharedWith?.includes(user.code)) return true
    const owner = users.find(({ code }) => code === entry.owner)
    if (owner && manages(user, owner)) return true
    const parent = this.entries.find(({ id }) => id === entry.parent_id)
    return !!parent && this.maySee(parent, user)
  }
}
