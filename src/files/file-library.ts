import { addDays, formatDateText } from '@/core/dates'
import { debugLog } from '@/core/log'
import { refusal, RequestError } from '@/core/requests'
import { perSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { uploadFile, type UploadOptions } from '@/core/transfers/uploads'
import { getFileExtension } from '@/core/transfers/file-names'
import { asExclamation, asQuestion, translateKey, withCaption } from '@/core/translations'
import { openUserPicker } from '@/dict/users'
import { fileTypeOf } from '@/platform/file-types'
import { sendFiles } from '@/ui/attachments/send-files'
import { showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { unsentTexts } from '@/ui/dialogs/unsent-texts'
import { showErrorToast, showSuccessToast, showWarningToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { boxes } from './boxes'
import { pickTargetDirectory } from './directories'
import {
  editOf,
  fileKinds,
  isDirectory,
  isOwnFile,
  LIBRARY,
  libraryFileToMap,
  liesIn,
  newLibraryFile,
  parseLibraryFile,
  parseLibraryRow,
  type LibraryFile,
} from './library-file'

const nameEntry = { maximumLines: 1, maximumLength: 255 }

/**
 * The server's file library. What the user does with an entry answers the entry as it is then, or whether it was done;
 * whatever fails has been shown and changes nothing.
 */
class FileLibraryService {
  private acceptedUploadTypes: readonly string[] | undefined
  /** New entries of which the server has not said whether it has them. */
  private readonly unanswered = new Set<LibraryFile>()
  /** What has gone up for them, by their guids. */
  private readonly contents = new Map<string, File>()

  constructor(private readonly session: UserSession) {}

  /** Gets to know which files the server takes; undefined: none, and the user has been told why. */
  prepareUpload() {
    return waitForResult(() => this.loadAcceptedUploadTypes())
  }

  /** Sends files into a directory, as far as the server takes such files. Answers whether it has them all. */
  async uploadFiles(
    parent_id: number,
    files: readonly File[],
    onAdded: (entry: LibraryFile, file: File) => void = () => {},
  ) {
    if (parent_id <= 0 || !files.length) return false
    const types = await this.prepareUpload()
    if (!types) return false
    const isAccepted = ({ name }: File) =>
      types.some((type) => equalsIgnoringCase(type, getFileExtension(name)))
    // They go up side by side, and are added one after the other.
    let before: Promise<unknown> = Promise.resolve()
    const sent = await sendFiles(files.filter(isAccepted), async (file, options) => {
      const uploading = this.uploadLibraryFile(parent_id, file, options)
      const adding = Promise.all([uploading, before]).then(([values]) => {
        // What was cancelled at the last moment is nowhere to be seen.
        options.signal?.throwIfAborted()
        return this.add(values)
      })
      before = Promise.allSettled([before, adding])
      const entry = await adding
      onAdded(entry, file)
      return entry
    })
    const refused = files.filter((file) => !isAccepted(file)).map(({ name }) => name)
    if (refused.length) showWarningToast(withCaption('file.not_upload_type', refused.join(', ')))
    return sent.length === files.length
  }

  async createDirectory(values: Partial<LibraryFile>) {
    const title = translateKey('file.directory_name')
    const name = (await showTextInputSheet(title, nameEntry))?.trim()
    if (!name) return undefined
    let added: LibraryFile | undefined
    await runOperation(async () => (added = await this.add({ ...values, name })))
    return added && { ...added, can_add: true, can_update: true, can_delete: true }
  }

  async deleteLibraryFile(file: LibraryFile) {
    const isDone = (await this.confirmFileDelete()) && (await this.requestFileDelete(file))
    if (isDone) showSuccessToast(translateKey('customer.successfully_deleted'))
    return isDone
  }

  async confirmFileDelete() {
    const question = asQuestion(translateKey('file.sure_delete'))
    return (await showConfirmDialog(question, { showCancel: true })) === 'yes'
  }

  requestFileDelete({ id }: LibraryFile) {
    return this.request('file/delete', { id })
  }

  deleteFiles(files: readonly LibraryFile[]) {
    return this.request('file/delete', { files: files.map(({ id }) => ({ id })) })
  }

  restoreLibraryFile({ id }: LibraryFile) {
    return this.request('file/restore', { id })
  }

  /** Hands a file over to colleagues. */
  async distributeLibraryFile({ id, guid }: LibraryFile) {
    const users = await openUserPicker({ title: translateKey('file.distribution'), multiple: true })
    if (!users?.length) return false
    const { userName } = this.session
    const distribute_to = users
      .map(({ key }) => key)
      .filter((c) => !equalsIgnoringCase(c, userName))
    const data = { id, guid, distribute_to }
    const unanswered = translateKey('common.may_have_arrived')
    const isDone = await this.request('file/distribute', data, { unanswered })
    if (isDone) showSuccessToast(translateKey('public.operation_success'))
    return isDone
  }

  async editLibraryFileNote(file: LibraryFile) {
    const unsent = unsentTexts()
    const purpose = `file ${file.id}`
    const note = await showTextInputSheet(translateKey('file.file_description'), {
      initialText: unsent.get(purpose) ?? file.note ?? '',
      minimumLines: 3,
      maximumLines: 99,
      maximumLength: 1024,
      allowEmpty: true,
    })
    if (note === undefined) return undefined
    unsent.set(purpose, note)
    const edit = editOf(this.session)
    const changed = { ...file, edited_by: edit.edited_by, note }
    const isDone = await this.request('file/update-note', { file: libraryFileToMap(changed) })
    if (!isDone) return undefined
    unsent.delete(purpose)
    showSuccessToast(translateKey('file.update_completed'))
    return { ...changed, ...edit }
  }

  async renameLibraryFile(file: LibraryFile) {
    const title = isDirectory(file) ? 'file.new_directory_name' : 'file.new_file_name'
    const options = { ...nameEntry, initialText: file.name ?? '' }
    const entered = (await showTextInputSheet(translateKey(title), options))?.trim()
    if (!entered) return undefined
    const name = isDirectory(file) ? entered : withEnding(entered, file.name ?? '')
    const change = { ...editOf(this.session), name }
    const { id, parent_id, kind, customer_id, file_date, ...others } = file
    const { owner_code, owner_name, created_by, creator_name } = others
    const renamed = {
      ...parseLibraryFile({}),
      id,
      parent_id,
      kind,
      customer_id,
      owner_code,
      owner_name,
      created_by,
      creator_name,
      file_date,
      ...change,
    }
    if (!(await this.change('file/rename', { file: libraryFileToMap(renamed) }))) return undefined
    return { ...file, ...change }
  }

  async moveLibraryFile(file: LibraryFile) {
    const target = await this.pickOpenDirectory(file)
    // Where it lies already, it stays in its list.
    if (!target || liesIn(file, target)) return false
    const { id: parent_id, kind, customer_id } = target
    const data = { file: libraryFileToMap(file), parent_id, kind, customer_id }
    return this.change('file/move-to', data)
  }

  /** Lets the user choose a directory that he may add to. */
  async pickOpenDirectory(moved?: LibraryFile) {
    const target = await pickTargetDirectory(moved)
    if (!target || isOwnFile(target) || target.can_add) return target
    showErrorToast(translateKey('file.directory_not_permissions'))
    return undefined
  }

  /** Which files the server takes; undefined: none, or it has not told. */
  private async loadAcceptedUploadTypes() {
    const answer =
      this.acceptedUploadTypes ?? (await this.session.getPostDataList('file/accept-ext'))
    this.acceptedUploadTypes = answer?.map(String)
    if (this.acceptedUploadTypes?.length) return this.acceptedUploadTypes
    showWarningToast(translateKey('file.set_upload_type'))
    return undefined
  }

  /** Answers the new entry, or the one that the server may already have. */
  private async uploadLibraryFile(
    parent_id: number,
    file: File,
    options: UploadOptions,
  ): Promise<Partial<LibraryFile>> {
    const place = { parent_id, kind: fileKinds.file }
    const sent = this.findUnanswered({ ...place, name: file.name, size: file.size })
    const content = sent && this.contents.get(sent.guid ?? '')
    // Browsers no longer read a file that has been changed since it was chosen.
    const isSame = content && (await haveSameBytes(content, file).catch(debugLog))
    if (sent && isSame) return sent
    const uploaded = await uploadFile(file, LIBRARY, options)
    if (!uploaded?.guid) throw refusal('')
    const { name, size, suffix, guid } = uploaded
    this.contents.set(guid, file)
    const texts = { note: '', md5: '', status: '0' }
    return { ...place, ...texts, name, size, extension: suffix, guid }
  }

  private async add(values: Partial<LibraryFile>) {
    const sent = this.findUnanswered(values)
    const found = sent && (await this.findAdded(sent))
    const file = sent ?? newLibraryFile(this.session, values)
    this.unanswered.add(file)
    try {
      const answer = found ?? (await this.postNew(file))
      this.forget(file)
      return answer
    } catch (error) {
      if (!(error instanceof RequestError && error.mayHaveArrived)) this.forget(file)
      throw error
    }
  }

  private forget(file: LibraryFile) {
    this.unanswered.delete(file)
    this.contents.delete(file.guid ?? '')
  }

  private async postNew(file: LibraryFile) {
    const data = { file: libraryFileToMap(file) }
    const answer = await this.session.writeData('file/add', { data })
    if (answer?.id) return parseLibraryFile({ ...data.file, ...answer })
    // The server has it, but hasn't told under which id.
    const added = await this.findAdded(file)
    if (!added) throw refusal('')
    return added
  }

  private findUnanswered(wanted: Partial<LibraryFile>) {
    const told = ['parent_id', 'kind', 'name', 'size'] as const
    return [...this.unanswered].find(
      (file) =>
        told.every((field) => (file[field] ?? 0) === (wanted[field] ?? 0)) &&
        (!wanted.guid || wanted.guid === file.guid),
    )
  }

  /** An entry whose answer got lost, if the server has it all the same. */
  private async findAdded({ parent_id, kind, name, guid }: LibraryFile) {
    const box = kind === fileKinds.companyDirectory ? boxes.company : boxes.own
    const now = new Date()
    const data = {
      kind: box.value,
      parent_id: parent_id ?? 0,
      op_code: this.session.userName,
      // The clocks of phone and server may differ.
      date_range: [addDays(now, -1), addDays(now, 2)].map(formatDateText),
      page_size: 1000,
      page_index: 1,
    }
    const rows = await this.session.loadDataList('file/batch-get', { data })
    return rows
      .map(parseLibraryRow)
      .find((file) => file.kind === kind && file.name === name && (!guid || file.guid === guid))
  }

  /** For what answers the changed entry. */
  private change(path: string, data: object) {
    const done = asExclamation(translateKey('public.operation_success'))
    return runOperation(() => this.session.writeData(path, { data }), { done })
  }

  private request(path: string, data: object, texts?: { unanswered: string }) {
    return runOperation(() => this.session.postForResult(path, data), texts)
  }
}

export const fileLibrary = perSession((session) => new FileLibraryService(session))

/** What a number or a space follows is no ending: "Offer 2.1", "Mr. Smith". */
const ending = /\.(?=\w*[a-z])\w{1,8}$/i

/** Without its ending nobody's computer would know what to open the file with. "ABC Co.Ltd" has none. */
function withEnding(name: string, former: string) {
  const [formerEnding = ''] = ending.exec(former) ?? []
  const isKept = name.toLowerCase().endsWith(formerEnding.toLowerCase())
  const isChanged = ending.test(name) && fileTypeOf(name)
  return isKept || isChanged ? name : name + formerEnding
}

/** A corrected file can have the name and the size of the former one. */
async function haveSameBytes(one: File, other: File) {
  if (one === other) return true
  const [a, b] = await Promise.all(
    [one, other].map(async (file) => new Uint8Array(await file.arrayBuffer())),
  )
  return !!a && !!b && a.every((byte, index) => byte === b[index])
}
