import { extname } from 'node:path'
import { findManaged, findUser, refuse, requireRight } from '../bills/rights.ts'
import { call, existing, malformedField, Refusal, type Area, type Body } from '../calls.ts'
import { customers } from '../data/customers.ts'
import {
  fileKinds,
  libraryContents,
  libraryFiles,
  type LibraryEntry,
} from '../data/library-files.ts'
import { manages, nameOfUser, users, type User } from '../data/users.ts'
import { isWithin, pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'

const LIBRARY = '1400'
const acceptedTypes = '.txt .csv .pdf .png .jpg .jpeg .gif .bmp .doc .docx .xls .xlsx .zip'.split(
  ' ',
)

const rights = {
  upload: 70101,
  remove: 70103,
  addDirectory: 70105,
  move: 70108,
  recycle: 70109,
  distribute: 70113,
  addToCompany: 70114,
}

/** An entry as the app sends it. */
const recordFields = {
  id: 'integer?',
  parent_id: 'integer?',
  kind: 'integer',
  name: 'text',
  customer_id: 'integer?',
  customer_name: 'text?',
  color: 'integer?',
  edited_by: 'text?',
  editor_name: 'text?',
  owner_code: 'text?',
  owner_name: 'text?',
  created_by: 'text?',
  creator_name: 'text?',
  deleted_by: 'text?',
  edited_at: 'text?',
  file_date: 'text?',
  deleted_at: 'text?',
  size: 'integer?',
  note: 'text?',
  md5: 'text?',
  status: 'text?',
  extension: 'text?',
  guid: 'text?',
  delete_id: 'integer?',
  path: 'text?',
  natural_file_name: 'text?',
} as const

const isDirectory = ({ kind }: LibraryEntry) => kind < fileKinds.file
const isOwn = ({ owner, creator }: LibraryEntry, { code }: User) => [owner, creator].includes(code)

/** The company's files: who sees which, and what he may do with them. */
class Library {
  private entries = structuredClone(libraryFiles) as LibraryEntry[]

  /** What a box shows at its top, or what lies in a directory. */
  list(user: User, owner: User, box: number, parentId: number): LibraryEntry[] {
    if (parentId > 0) {
      const parent = this.find(parentId, user)
      return this.live.filter(({ parent_id }) => parent_id === parent.id)
    }
    const top = this.live.filter((entry) => !entry.parent_id)
    const isOwned = (entry: LibraryEntry) => entry.owner === owner.code
    switch (box) {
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
        return this.entries.filter(({ deletedBy }) => deletedBy === owner.code)
      case 7:
        requireRight(user, rights.recycle)
        return this.entries.filter(({ deletedBy }) => deletedBy)
      default:
        throw malformedField('kind', { zh: ' 0 到 7', en: 'from 0 to 7' })
    }
  }

  /** All that a user could find by going through a tree of directories. */
  listTree(user: User, tree: number) {
    const trees = tree ? [tree] : [1, 2, 3]
    const found: LibraryEntry[] = []
    const collect = (entries: LibraryEntry[]) => {
      for (const entry of entries) {
        found.push(entry)
        if (isDirectory(entry)) collect(this.live.filter(({ parent_id }) => parent_id === entry.id))
      }
    }
    for (const box of trees) collect(this.list(user, user, box, 0))
    return found
  }

  find(id: number | null | undefined, user: User): LibraryEntry {
    const stored = this.entries.find((other) => other.id === id)
    const entry = existing(stored, `文件 ${id}`, `file ${id}`)
    if (!this.maySee(entry, user)) refuse()
    return entry
  }

  pathOf(entry: LibraryEntry): string {
    const parent = this.entries.find(({ id }) => id === entry.parent_id)
    return parent ? `${this.pathOf(parent)}/${entry.name}` : entry.name
  }

  mayAddTo(directory: LibraryEntry, user: User) {
    return isDirectory(directory) && (isOwn(directory, user) || !!directory.isOpen)
  }

  mayChange(entry: LibraryEntry, user: User) {
    return isOwn(entry, user) || user.role === 'administrator'
  }

  add(values: Omit<LibraryEntry, 'id' | 'deletedBy' | 'deletedAt'>) {
    const id = Math.max(...this.entries.map((entry) => entry.id)) + 1
    const entry = { ...values, id, deletedBy: '', deletedAt: '' }
    this.entries.push(entry)
    return entry
  }

  toWire(entry: LibraryEntry, user: User, { fullPath = false } = {}) {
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
    if (entry.kind === fileKinds.companyDirectory || isOwn(entry, user)) return true
    if (entry.sharedWith?.includes(user.code)) return true
    const owner = users.find(({ code }) => code === entry.owner)
    if (owner && manages(user, owner)) return true
    const parent = this.entries.find(({ id }) => id === entry.parent_id)
    return !!parent && this.maySee(parent, user)
  }
}

/** A day stands for all of it. */
const isBetween = (time: string, from?: string | null, to?: string | null) =>
  isWithin(time, [from ?? '', to ? `${to} 24` : ''])

export default (store: Store): Area => {
  const library = new Library()
  for (const { guid, name } of libraryFiles) {
    const content = libraryContents.get(guid)
    if (!content) continue
    const type = extname(name) === '.png' ? 'image/png' : 'application/octet-stream'
    const file = { guid, kind: LIBRARY, name, type }
    store.files.set(
      guid,
      Object.defineProperty({ ...file, content: Buffer.alloc(0) }, 'content', { get: content }),
    )
  }

  const page = (
    entries: LibraryEntry[],
    user: User,
    query: Body<typeof pageFields> & { full_path?: boolean | null },
  ) => {
    const sorted = entries.toSorted((a, b) => Number(isDirectory(b)) - Number(isDirectory(a)))
    const options = { fullPath: !!query.full_path }
    return pageRows(sorted, query).map((entry) => ({ file: library.toWire(entry, user, options) }))
  }

  return {
    'file/accept-ext': call({}, () => acceptedTypes),

    'file/batch-get': call(
      {
        ...pageFields,
        kind: 'integer',
        parent_id: 'integer',
        op_code: 'text',
        date_range: 'texts?',
        customer_id: 'integer?',
        create_time_begin: 'text?',
        create_time_end: 'text?',
        last_id: 'integer?',
        dir_only: 'flag?',
        full_path: 'flag?',
      },
      ({ body, account: { user } }) => {
        const owner = findManaged(user, body.op_code)
        const found = library
          .list(user, owner, body.kind, body.parent_id)
          .filter((entry) => !body.dir_only || isDirectory(entry))
          .filter(({ customer_id }) => !body.customer_id || customer_id === body.customer_id)
          .filter(({ file_date }) => isWithin(file_date, body.date_range ?? []))
        return page(found, user, body)
      },
    ),

    'file/search': call(
      {
        ...pageFields,
        name: 'text?',
        summary: 'text?',
        kind: 'integer?',
        parent_id: 'integer?',
        op_code: 'text?',
        file_only: 'flag',
        full_path: 'flag',
        create_time_begin: 'text?',
        create_time_end: 'text?',
        edit_time_begin: 'text?',
        edit_time_end: 'text?',
        last_id: 'integer?',
      },
      ({ body, account: { user } }) => {
        const holds = (text: string, part: string | null | undefined) =>
          text.toLowerCase().includes((part ?? '').toLowerCase())
        const owners = body.op_code?.split(',')
        const found = library
          .listTree(user, body.kind ?? 0)
          .filter((entry) => holds(entry.name, body.name) && holds(entry.note, body.summary))
          .filter((entry) => !body.file_only || !isDirectory(entry))
          .filter(({ owner }) => !owners || owners.includes(owner))
          .filter((e) => isBetween(e.file_date, body.create_time_begin, body.create_time_end))
          .filter((e) => isBetween(e.edited_at, body.edit_time_begin, body.edit_time_end))
        return page(found, user, body)
      },
    ),

    'file/add': call({ file: recordFields }, ({ body: { file }, account: { user } }) => {
      const parent = file.parent_id ? library.find(file.parent_id, user) : undefined
      const isFile = file.kind === fileKinds.file
      const isCompany = file.kind === fileKinds.companyDirectory
      const right = isCompany ? rights.addToCompany : rights.addDirectory
      requireRight(user, isFile ? rights.upload : right)
      if (parent ? !library.mayAddTo(parent, user) : isFile) refuse()
      const content = store.files.get(file.guid ?? '')
      if (isFile && content?.kind !== LIBRARY) {
        throw new Refusal(404, { zh: '文件未上传', en: 'The file has not been uploaded' })
      }
      const now = formatDateTime(new Date())
      const entry = library.add({
        parent_id: parent?.id ?? 0,
        kind: file.kind,
        name: file.name,
        customer_id: file.customer_id ?? parent?.customer_id ?? 0,
        owner: user.code,
        creator: user.code,
        editor: user.code,
        file_date: now,
        edited_at: now,
        note: file.note ?? '',
        guid: content?.guid ?? '',
        size: content?.content.length ?? 0,
      })
      return library.toWire(entry, user)
    }),

    // One entry by its id, or several.
    'file/delete': call({ id: 'integer?', files: [{ id: 'integer' }, '?'] }, (request) => {
      const { body, account } = request
      const { user } = account
      requireRight(user, rights.remove)
      const entries = (body.files ?? [body]).map(({ id }) => library.find(id, user))
      if (!entries.every((entry) => library.mayChange(entry, user))) refuse()
      const deletedAt = formatDateTime(new Date())
      for (const entry of entries) Object.assign(entry, { deletedBy: user.code, deletedAt })
    }),

    'file/restore': call({ id: 'integer' }, ({ body, account: { user } }) => {
      const entry = library.find(body.id, user)
      if (!isOwn(entry, user)) refuse()
      Object.assign(entry, { deletedBy: '', deletedAt: '' })
      // Where nothing else holds it, its owner finds it among what lies at hand.
      if (!entry.parent_id && !isDirectory(entry)) entry.tray ??= 'quick'
    }),

    'file/distribute': call(
      { id: 'integer', guid: 'text?', distribute_to: 'texts' },
      ({ body, account: { user } }) => {
        requireRight(user, rights.distribute)
        const entry = library.find(body.id, user)
        for (const owner of body.distribute_to.map((code) => findUser(code).code)) {
          const { id: _id, deletedBy: _by, deletedAt: _at, ...copy } = entry
          library.add({ ...copy, parent_id: 0, owner, creator: user.code, tray: 'inbox' })
        }
        // Its sender has dealt with it and finds it where he keeps such files.
        if (isOwn(entry, user)) Object.assign(entry, { parent_id: 0, tray: 'quick' })
      },
    ),

    'file/update-note': call({ file: recordFields }, ({ body: { file }, account: { user } }) => {
      change(library.find(file.id, user), user, { note: file.note ?? '' })
    }),

    'file/rename': call({ file: recordFields }, ({ body, account: { user } }) => {
      const { id, name } = body.file
      const entry = library.find(id, user)
      if (!library.mayChange(entry, user)) refuse()
      return library.toWire(change(entry, user, { name }), user)
    }),

    'file/move-to': call(
      { file: recordFields, parent_id: 'integer', kind: 'integer', customer_id: 'integer?' },
      ({ body, account: { user } }) => {
        requireRight(user, rights.move)
        const entry = library.find(body.file.id, user)
        const target = body.parent_id > 0 ? library.find(body.parent_id, user) : undefined
        if (!isOwn(entry, user) || (target ? !library.mayAddTo(target, user) : !isDirectory(entry)))
          refuse()
        if (target && `${library.pathOf(target)}/`.startsWith(`${library.pathOf(entry)}/`)) {
          throw new Refusal(409, {
            zh: '不能移动到自身或其下级目录',
            en: 'A folder cannot be moved into itself',
          })
        }
        const kind = isDirectory(entry) ? body.kind : entry.kind
        const place = { parent_id: target?.id ?? 0, kind, customer_id: body.customer_id ?? 0 }
        return library.toWire(change(entry, user, { ...place, tray: undefined }), user)
      },
    ),
  }
}

function change(
  entry: LibraryEntry,
  { code }: User,
  values: Partial<LibraryEntry> | { tray: undefined },
) {
  return Object.assign(entry, values, { editor: code, edited_at: formatDateTime(new Date()) })
}
