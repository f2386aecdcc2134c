/*
 * Runs the file library: folders and files that users list, search, add, move, hand out, delete
 * and restore. Entries live in a Library made here for each store, while the bytes lie in
 * store.files under a guid that several entries may share. A file is therefore uploaded first and
 * then added by its guid. Most changes check a right or the ownership before they touch an entry,
 * and they alter the entry object itself.
 */
import { extname } from 'node:path'
import { findManaged, findUser, refuse, requireRight } from '../bills/rights.ts'
import { call, Refusal, type Area, type Body } from '../calls.ts'
import {
  fileKinds,
  libraryContents,
  libraryFiles,
  type LibraryEntry,
} from '../data/library-files.ts'
import type { User } from '../data/users.ts'
import { isDirectory, isOwn, Library, rights } from '../files/library.ts'
import { isWithin, pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'

/**
 * Kept as text because an upload takes its kind from the path; 'file/add' accepts only content
 * stored under this kind.
 */
const LIBRARY = '1400'
const acceptedTypes = '.txt .csv .pdf .png .jpg .jpeg .gif .bmp .doc .docx .xls .xlsx .zip'.split(
  ' ',
)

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

/** A day stands for all of it. */
const isBetween = (time: string, from?: string | null, to?: string | null) =>
  isWithin(time, [from ?? '', to ? `${to} 24` : ''])

export default (store: Store): Area => {
  const library = new Library()
  for (const { guid, name } of libraryFiles) {
    const content = libraryContents.get(guid)
    // An entry whose guid has no content gets no stored file, so a download of it finds nothing.
    if (!content) continue
    const type = extname(name) === '.png' ? 'image/png' : 'application/octet-stream'
    const file = { guid, kind: LIBRARY, name, type }
    // The empty buffer only gives the object its shape. The getter then takes its place, so
    // content is called when somebody reads the file and not at the start. Redefining an existing
    // property leaves it enumerable.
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
    // Folders come first. The sort is stable, so within folders and within files the order stays:
    // file a, folder b, file c become b, a, c. It must precede the paging, or each page would be
    // sorted by itself. toSorted leaves the list handed in as it was.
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
        // op_code names whose files are wanted; the list below needs both the asking user and this
        // owner.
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
        // A part that is missing turns into an empty text, which every text includes, so it
        // filters nothing.
        const holds = (text: string, part: string | null | undefined) =>
          text.toLowerCase().includes((part ?? '').toLowerCase())
        // Several owners can be asked for, separated by commas. Without op_code the owner isn't
        // looked at.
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
      // A parent_id of 0 counts as none: the entry then goes to the top.
      const parent = file.parent_id ? library.find(file.parent_id, user) : undefined
      const isFile = file.kind === fileKinds.file
      const isCompany = file.kind === fileKinds.companyDirectory
      const right = isCompany ? rights.addToCompany : rights.addDirectory
      requireRight(user, isFile ? rights.upload : right)
      // Under a parent the library decides. At the top a folder needs no more than the right
      // tested above, while a file is refused: it has to lie in a folder.
      if (parent ? !library.mayAddTo(parent, user) : isFile) refuse()
      const content = store.files.get(file.guid ?? '')
      // One test covers both cases: an unknown guid gives undefined, which differs from the kind
      // just as another kind of upload does.
      if (isFile && content?.kind !== LIBRARY) {
        throw new Refusal(404, { zh: '文件未上传', en: 'The file has not been uploaded' })
      }
      const now = formatDateTime(new Date())
      // The user becomes owner, creator and editor, whatever the request says of them. A customer
      // not given is taken from the parent, and folders without content get an empty guid and size
      // 0.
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
      // Without files the body itself serves as the single entry, since it has an id too.
      const entries = (body.files ?? [body]).map(({ id }) => library.find(id, user))
      // All entries are checked before the first is marked, so one that may not be changed stops
      // the whole request.
      if (!entries.every((entry) => library.mayChange(entry, user))) refuse()
      const deletedAt = formatDateTime(new Date())
      // Deleting only sets marks. The entry and its content stay, which is what lets
      // 'file/restore' bring it back; all entries of a request get the same time.
      for (const entry of entries) Object.assign(entry, { deletedBy: user.code, deletedAt })
    }),

    'file/restore': call({ id: 'integer' }, ({ body, account: { user } }) => {
      const entry = library.find(body.id, user)
      if (!isOwn(entry, user)) refuse()
      // Emptied marks mean not deleted. The parent is left alone, so the entry returns to the
      // folder it was in.
      Object.assign(entry, { deletedBy: '', deletedAt: '' })
      // Where nothing else holds it, its owner finds it among what lies at hand.
      if (!entry.parent_id && !isDirectory(entry)) entry.tray ??= 'quick'
    }),

    'file/distribute': call(
      { id: 'integer', guid: 'text?', distribute_to: 'texts' },
      ({ body, account: { user } }) => {
        requireRight(user, rights.distribute)
        const entry = library.find(body.id, user)
        // All codes are looked up before the first copy is made, so a lookup that fails leaves no
        // part of the users served.
        for (const owner of body.distribute_to.map((code) => findUser(code).code)) {
          // The copy leaves behind the id and the marks of deletion, but keeps the guid: the
          // receivers' entries point to the same stored bytes.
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
        // Only the owner moves an entry. With a target he must be allowed to add there; without
        // one only a folder may go, as files can't lie at the top.
        if (!isOwn(entry, user) || (target ? !library.mayAddTo(target, user) : !isDirectory(entry)))
          refuse()
        // The closing slashes make whole names count: moving a into a/b is caught, as a/b/ starts
        // with a/, and so is a into a, but ab/ doesn't start with a/.
        if (target && `${library.pathOf(target)}/`.startsWith(`${library.pathOf(entry)}/`)) {
          throw new Refusal(409, {
            zh: '不能移动到自身或其下级目录',
            en: 'A folder cannot be moved into itself',
          })
        }
        // Only a folder can change its kind by a move; a file keeps its own, whatever is sent.
        const kind = isDirectory(entry) ? body.kind : entry.kind
        const place = { parent_id: target?.id ?? 0, kind, customer_id: body.customer_id ?? 0 }
        // A moved entry now has a place, so it leaves its tray: Object.assign copies the undefined
        // over the old value. A customer_id left out likewise becomes 0.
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
  // Alters the entry in the library and returns that same object. Editor and time come last, so
  // the values can't set them.
  return Object.assign(entry, values, { editor: code, edited_at: formatDateTime(new Date()) })
}
