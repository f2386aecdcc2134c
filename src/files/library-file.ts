import { isJsonMap, type JsonMap } from '@/core/json'
import { readFields, writeFields, type FieldValues } from '@/core/record-fields'
import { currentSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { hasUserRight } from '@/bills/rights'
import { AttachmentFile } from '@/ui/attachments/attachment-file'
import { rights } from './boxes'

const storedFields = {
  id: 'integer',
  parent_id: 'integer',
  kind: 'integer',
  name: 'text',
  customer_id: 'integer',
  customer_name: 'text',
  color: 'integer',
  edited_by: 'text',
  editor_name: 'text',
  owner_code: 'text',
  owner_name: 'text',
  created_by: 'text',
  creator_name: 'text',
  deleted_by: 'text',
  edited_at: 'date',
  file_date: 'date',
  deleted_at: 'date',
  /** In bytes. */
  size: 'integer',
  note: 'text',
  md5: 'text',
  status: 'text',
  extension: 'text',
  /** Names the file's content on the server. */
  guid: 'text',
  delete_id: 'integer',
  path: 'text',
  natural_file_name: 'text',
} as const

const fields = { ...storedFields, can_add: 'flag', can_update: 'flag', can_delete: 'flag' } as const

/** A file of the library or a directory, with what the signed-in user may do with it. */
export type LibraryFile = FieldValues<typeof fields>

export const fileKinds = { companyDirectory: 0, ownDirectory: 1, file: 2 } as const

/** Told to all lists: what is done among the results of a search concerns the one below them, too. */
export class FilesChanged {
  /** `gone`: they are no longer where they were. */
  constructor(
    readonly files: readonly LibraryFile[],
    readonly change: 'edited' | 'gone',
  ) {}
}

/** What an upload says that its file belongs to. */
export const LIBRARY = 1400

const DELETED = '1'

export const parseLibraryFile = (map: JsonMap): LibraryFile => readFields(map, fields)

export const libraryFileToMap = (file: LibraryFile) => writeFields(file, storedFields)

/** The lists of the library wrap each entry. */
export function parseLibraryRow(row: unknown) {
  if (!isJsonMap(row) || !isJsonMap(row.file)) {
    throw new Error(translateKey('common.request_exception'))
  }
  const file = parseLibraryFile(row.file)
  // Only files have content.
  const kind = file.kind ?? (file.guid ? fileKinds.file : fileKinds.companyDirectory)
  return { ...file, kind }
}

/** An entry that the signed-in user makes. */
export function newLibraryFile(session: UserSession, values: Partial<LibraryFile>): LibraryFile {
  const { userName: code, personal_name: name } = session
  const edit = editOf(session)
  return {
    ...parseLibraryFile({}),
    ...edit,
    owner_code: code,
    owner_name: name,
    created_by: code,
    creator_name: name,
    file_date: edit.edited_at,
    ...values,
  }
}

/** What changes with every change of an entry. */
export const editOf = ({ userName, personal_name }: UserSession) => ({
  edited_by: userName,
  editor_name: personal_name,
  edited_at: new Date(),
})

export const isDirectory = ({ kind }: LibraryFile) => (kind ?? fileKinds.file) < fileKinds.file

/** At the top there is no directory to lie in, only the tree that it belongs to. */
export function liesIn(file: LibraryFile, directory: LibraryFile) {
  if (directory.id === file.parent_id) return true
  const areAtTop = (directory.id ?? 0) <= 0 && (file.parent_id ?? 0) <= 0
  const isSameCustomer = (directory.customer_id ?? 0) === (file.customer_id ?? 0)
  return areAtTop && directory.kind === file.kind && isSameCustomer
}

export const isDeleted = ({ status }: LibraryFile) => status === DELETED

export const mayDelete = (file: LibraryFile) =>
  !isDeleted(file) && !!file.can_delete && hasUserRight(rights.remove)

export function isOwnFile({ owner_code, created_by }: LibraryFile) {
  const { userName } = currentSession()
  return [owner_code, created_by].some((code) => equalsIgnoringCase(code, userName))
}

/** A file as everybody else knows files. */
export function toAttachment({ id, guid, note, ...file }: LibraryFile) {
  const path = `${LIBRARY}/${guid}`
  return new AttachmentFile('file', {
    guid: guid ?? '',
    url: guid ? `/file/download/${path}` : '',
    thumb_url: guid ? `/file/thumb/${path}?id=${id}` : '',
    name: file.name ?? '',
    size: file.size ?? 0,
    remark: note ?? '',
    created_by: file.created_by ?? '',
    edited_by: file.edited_by ?? '',
    file_date: file.file_date ?? undefined,
    edited_at: file.edited_at ?? undefined,
  })
}
