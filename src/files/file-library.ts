import { refusal } from '@/core/requests'
import { perSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { uploadFile } from '@/core/transfers'
import { getFileExtension } from '@/core/transfers/files'
import { translateKey, withCaption } from '@/core/translations'
import { openUserPicker } from '@/dict/users'
import { showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { showErrorToast, showFailure, showSuccessToast, showWarningToast } from '@/ui/overlay'
import { runJob, type Job } from '@/ui/overlay/job'
import { runOperation } from '@/ui/overlay/run-operation'
import { pickTargetDirectory } from './directories'
import {
  editOf,
  fileKinds,
  isDirectory,
  isOwnFile,
  LIBRARY,
  libraryFileToMap,
  newLibraryFile,
  parseLibraryFile,
  type LibraryFile,
} from './library-file'

/**
 * The server's file library. What the user does with an entry answers the entry as it is then, or whether it was done;
 * whatever fails has been shown and changes nothing.
 */
class FileLibraryService {
  private acceptedUploadTypes: readonly string[] | undefined

  constructor(private readonly session: UserSession) {}

  /** Sends files into a directory, one after the other, up to the first that fails. Answers whether all are there. */
  async uploadFiles(
    parent_id: number,
    files: readonly File[],
    onAdded: (file: LibraryFile) => void = () => {},
  ) {
    if (parent_id <= 0) return false
    return runOperation(() =>
      runJob(translateKey('common.uploading_wait'), async (job) => {
        if (!(await this.loadAcceptedUploadTypes())) return false
        for (const [index, file] of files.entries()) {
          const text = translateKey('common.upload_progress', index + 1, files.length)
          onAdded(await this.uploadLibraryFile(parent_id, file, job, text))
        }
        return true
      }),
    )
  }

  async createDirectory(values: Partial<LibraryFile>) {
    const title = translateKey('file.directory_name')
    const name = (await showTextInputSheet(title, { maximumLength: 255 }))?.trim()
    if (!name) return undefined
    try {
      const added = await this.add({ ...values, name })
      return { ...added, can_add: true, can_update: true, can_delete: true }
    } catch (error) {
      showFailure(error)
      return undefined
    }
  }

  async deleteLibraryFile(file: LibraryFile) {
    const isDone = (await this.confirmFileDelete()) && (await this.requestFileDelete(file))
    if (isDone) showSuccessToast(translateKey('customer.successfully_deleted'))
    return isDone
  }

  async confirmFileDelete() {
    const question = `${translateKey('file.sure_delete')}？`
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
    const isDone = await this.request('file/distribute', { id, guid, distribute_to })
    if (isDone) showSuccessToast(translateKey('public.operation_success'))
    return isDone
  }

  async editLibraryFileNote(file: LibraryFile) {
    const note = await showTextInputSheet(translateKey('file.file_description'), {
      initialText: file.note ?? '',
      minimumLines: 3,
      maximumLines: 99,
      maximumLength: 1024,
    })
    if (!note) return undefined
    const edit = editOf(this.session)
    const changed = { ...file, edited_by: edit.edited_by, note }
    const isDone = await this.request('file/update-note', { file: libraryFileToMap(changed) })
    if (!isDone) return undefined
    showSuccessToast(translateKey('file.update_completed'))
    return { ...changed, ...edit }
  }

  async renameLibraryFile(file: LibraryFile) {
    const title = isDirectory(file) ? 'file.new_directory_name' : 'file.new_file_name'
    const options = { initialText: file.name ?? '', maximumLength: 255 }
    const name = (await showTextInputSheet(translateKey(title), options))?.trim()
    if (!name) return undefined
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
    const target = await this.pickOpenDirectory({ forDirectory: isDirectory(file) })
    if (!target) return false
    const { id: parent_id, kind, customer_id } = target
    const data = { file: libraryFileToMap(file), parent_id, kind, customer_id }
    return this.change('file/move-to', data)
  }

  /** Lets the user choose a directory that he may add to. */
  async pickOpenDirectory({ forDirectory = false } = {}) {
    const target = await pickTargetDirectory({ forDirectory })
    if (!target || isOwnFile(target) || target.can_add) return target
    showErrorToast(translateKey('file.directory_not_permissions'))
    return undefined
  }

  /** Which files the server takes; false: none, or it has not told. */
  private async loadAcceptedUploadTypes() {
    const answer =
      this.acceptedUploadTypes ?? (await this.session.getPostDataList('file/accept-ext'))
    this.acceptedUploadTypes = answer?.map(String)
    if (this.acceptedUploadTypes?.length) return true
    showWarningToast(translateKey('file.set_upload_type'))
    return false
  }

  private async uploadLibraryFile(parent_id: number, file: File, job: Job, text: string) {
    const { signal, showProgress } = job
    const extension = getFileExtension(file.name)
    if (!this.acceptedUploadTypes?.some((type) => equalsIgnoringCase(type, extension))) {
      throw refusal(withCaption('file.not_upload_type', file.name))
    }
    const onProgress = (sent: number, total: number) => showProgress(sent / total, text)
    const uploaded = await uploadFile(file, LIBRARY, { signal, onProgress })
    if (!uploaded) throw refusal('')
    // What was cancelled at the last moment is nowhere to be seen.
    signal.throwIfAborted()
    const { name, size, suffix, guid } = uploaded
    const content = { name, size, extension: suffix, guid, note: '', md5: '' }
    return this.add({ ...content, parent_id, kind: fileKinds.file })
  }

  private async add(values: Partial<LibraryFile>) {
    const file = newLibraryFile(this.session, { status: '0', ...values })
    const answer = await this.session.getPostData('file/add', {
      data: { file: libraryFileToMap(file) },
    })
    if (!answer) throw refusal('')
    return parseLibraryFile(answer)
  }

  /** For what answers the changed entry. */
  private change(path: string, data: object) {
    const done = `${translateKey('public.operation_success')}！`
    return runOperation(() => this.session.getPostData(path, { data }), { done })
  }

  private request(path: string, data: object) {
    return runOperation(() => this.session.postForResult(path, data))
  }
}

export const fileLibrary = perSession((session) => new FileLibraryService(session))
