/*
 * Lets the user browse directories, search them, and either manage files or pick some for whoever
 * opened the page. Rows are fetched page by page, from the search while its results are shown and
 * otherwise from the open directory, with the filters shaping the query. Edits and removals are
 * not written into the list directly: they are fired as events that this page follows too, so a
 * search and the list below it stay in step. New entries alone are put into the list by hand. A
 * picker passes its chosen files on to the search it opens, and finishes with what that search
 * returns.
 */
import type { JsonMap } from '@/core/json'
import { fireAppEvent, onAppEvent } from '@/core/events'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { DateRangeFilter, OptionFilter, type ListFilter } from '@/ui/filter-bar/list-filter'
import { OperatorFilter } from '@/bills/list/operator-filter'
import { hasUserRight } from '@/bills/rights'
import { readNamedFile } from '@/platform/open-file'
import { chooseFiles } from '@/ui/attachments'
import { getAttachmentCopy } from '@/ui/attachments/downloads'
import { OptionMenu } from '@/ui/filter-bar/option-menu'
import { createOptionTreeNode } from '@/ui/filter-bar/option-tree'
import { queryPage } from '@/ui/lists/list-query'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showActionGrid } from '@/ui/menus/action-grid'
import { showInfoToast, showSuccessToast, showWarningToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { boxes, rights } from '../boxes'
import { DirectoryBrowser } from '../directories/directory-browser'
import { FileActions } from '../file-actions'
import { fileLibrary } from '../file-library'
import {
  fileKinds,
  FilesChanged,
  isDeleted,
  isDirectory,
  isOwnFile,
  mayDelete,
  parseLibraryRow,
  toAttachment,
  type LibraryFile,
} from '../library-file'
import { askForFileSearch, type FileSearchCriteria } from '../search'

/** What "/file" can be opened with. */
export interface FileLibraryRouteArgs {
  /** Shows the files of this customer. */
  customer_id?: number
  /** Shows what fits them. */
  criteria?: FileSearchCriteria
  /** The user chooses files, with whose copies the page then closes. */
  picking?: boolean
  /** What he has chosen so far; what he chooses here joins it. */
  picked?: Map<number, LibraryFile>
}

/**
 * Noted before something is added and compared afterwards, so that a new entry appears only in the
 * list it was made for.
 */
interface Place {
  box: number
  directory: number
}

/** The company's file library, box by box and directory by directory, or what a search has found in it. */
export class FileLibraryPage extends Page {
  readonly list: PagedRows<LibraryFile>
  /**
   * Its `current` is unset at the top, and much of what the page asks for and offers turns on
   * that.
   */
  readonly directories: DirectoryBrowser
  readonly dates = new DateRangeFilter(moduleIds.file)
  readonly people = new OperatorFilter(moduleIds.file, { single: true })
  /**
   * Filled in the constructor, because the boxes on offer depend on the user's rights.
   */
  readonly boxes: OptionFilter
  /** What is searched for. */
  criteria: FileSearchCriteria | undefined
  /** What the user has chosen, in that order, in whatever directory. */
  readonly picked: Map<number, LibraryFile>
  private readonly session = currentSession()
  private readonly library = fileLibrary()

  constructor(
    private readonly args: FileLibraryRouteArgs,
    private readonly finish: (files?: File[]) => void,
  ) {
    super()
    this.criteria = args.criteria
    this.picked = args.picked ?? new Map()
    this.list = new PagedRows<LibraryFile>({
      rowKey: ({ id }) => id ?? 0,
      query: (page) => this.loadFilePage(page),
      open: (file) => this.openFileRow(file),
      ...(!args.picking && {
        // A picker gets neither swipe nor batch actions; spreading `false` adds nothing to the
        // options.
        rowActions: (file) => this.swipeActionsOf(file),
        ...(hasUserRight(rights.remove) && { batchActions: () => this.batchActions }),
      }),
    })
    this.directories = new DirectoryBrowser(this.list)
    // Subscribed only once the list exists, since `follow` works on it, and ended when the page's
    // signal aborts.
    const stop = onAppEvent(FilesChanged, (event) => this.follow(event))
    this.signal.addEventListener('abort', stop)
    const offered = Object.values(boxes).filter(
      ({ value }) => value !== boxes.recycleBin.value || hasUserRight(rights.recycle),
    )
    // The box with the value 0 starts out selected, in line with the 0 that `box` falls back on
    // when the filter holds nothing.
    this.boxes = new OptionFilter(
      new OptionMenu(
        offered.map(({ value, name }) =>
          createOptionTreeNode({ name: translateKey(name), value, isSelected: !value }),
        ),
        this.session.preferenceKey(moduleIds.file, 'box_select'),
      ),
    )
  }

  /**
   * A search takes precedence: its results keep their own title even when a customer is given.
   */
  get title() {
    if (this.criteria) return translateKey('file.file_search_results')
    return translateKey(this.args.customer_id ? 'mail.customer_box' : 'file.file_management')
  }

  /** How much a search has found. */
  get found() {
    const { countText } = this.list
    return translateKey('module.file') + translateKey('common.search_result') + countText
  }

  /**
   * A customer's page offers only the dates, because its box is fixed. A search offers none,
   * though `buildQuery` still reads the dates and people once a found directory is open.
   */
  get filters(): readonly ListFilter[] {
    const { args, criteria, dates, boxes, people } = this
    if (criteria) return []
    return args.customer_id ? [dates] : [dates, boxes, people]
  }

  /** Directories of others are told apart by their owners. */
  get showsOwners() {
    return this.box === boxes.shared.value && !this.directories.current
  }

  get picking() {
    return this.args.picking ?? false
  }

  /** What can be added to the open directory. */
  get addActions(): ActionMenuEntry[] {
    // Neither a picker nor a search offers additions, not even inside a directory that the search
    // has found.
    if (this.picking || this.criteria) return []
    const upload = menuEntry('file.upload_files', 'upload_file', () => this.addFilesToDirectory())
    const create = menuEntry('file.new_directory', 'create_new_folder', () =>
      this.createDirectory(),
    )
    return [...(this.mayUpload ? [upload] : []), ...(this.mayCreateDirectory ? [create] : [])]
  }

  protected override async load() {
    // What a search has found is shown whole, however old it is.
    if (!this.criteria) await Promise.all([this.dates.restore(), this.boxes.restore()])
  }

  /** Another box, person or time begins at the top. */
  applyFilter() {
    return this.directories.goToTop()
  }

  /**
   * On a page that already shows a search, the new criteria replace the old ones and the list
   * starts again at the top. Otherwise the results open on a page of their own; files returned
   * from there finish this page as well, and even an empty array counts as such an answer. Without
   * one, this page stays as it was.
   */
  async search() {
    const criteria = await askForFileSearch(this.criteria?.form)
    if (!criteria || this.closed) return
    if (this.criteria) {
      this.criteria = criteria
      return this.directories.goToTop()
    }
    const { picking, picked } = this
    const files = await pages.push<File[]>('/file', { criteria, picking, picked })
    if (files) this.finish(files)
  }

  /**
   * `delete` tells whether the file was among the chosen, so one call serves both ways. A file
   * dropped and chosen again moves to the end of the order.
   */
  togglePickedFile(file: LibraryFile) {
    const id = this.list.rowKey(file)
    if (typeof id === 'number' && !this.picked.delete(id)) this.picked.set(id, file)
  }

  /** Gets what was chosen onto the device. What doesn't come is named, and keeps nobody from the others. */
  async finishPicking() {
    const files: File[] = []
    const missing: string[] = []
    // The copies are fetched one after another, which keeps the files in the order of choosing.
    for (const attachment of [...this.picked.values()].map(toAttachment)) {
      const path = await getAttachmentCopy(attachment)
      // An undefined path ends the whole run without finishing, whereas an empty one only marks
      // this file as missing.
      if (path === undefined || this.closed) return
      if (path) files.push(await readNamedFile('storage', path))
      else missing.push(attachment.name)
    }
    if (missing.length) {
      showWarningToast(`${translateKey('common.file_download_error')}\n${missing.join('\n')}`)
      // With three chosen and one missing, the page finishes with two. With all three missing it
      // stays open, and the choice is kept.
      if (!files.length) return
    }
    this.finish(files)
  }

  /**
   * On a customer's page this is the user's own box, whatever the filter holds. A customer number
   * of 0 counts as none.
   */
  private get box() {
    return this.args.customer_id ? boxes.own.value : Number(this.boxes.value ?? 0)
  }

  /**
   * Files need an open directory to go into; directories can also be made at the top.
   */
  private get mayUpload() {
    return !!this.directories.current && hasUserRight(rights.upload) && this.isOpenToUser
  }

  private get mayCreateDirectory() {
    const isCompany = this.box === boxes.company.value
    return hasUserRight(isCompany ? rights.addToCompany : rights.addDirectory) && this.isOpenToUser
  }

  /** Whether what the list shows takes something from the user. */
  private get isOpenToUser() {
    // The user's own box, with the people filter set to himself, is open at the top and in its
    // directories. Under the same filter, the company's box is open at the top. In the remaining
    // cases the open directory decides by `can_add`, and only in the three boxes listed below.
    const { box, people, directories } = this
    const { company, own, shared } = boxes
    const showsOwn = people.isOwn
    if (box === own.value && showsOwn) return true
    if (!directories.current) return box === company.value && showsOwn
    // Others decide who may add something to theirs.
    const places: readonly number[] = [company.value, own.value, shared.value]
    return places.includes(box) && !!directories.current.can_add
  }

  private get batchActions(): ActionMenuEntry[] {
    const title = translateKey('file.delete_selected')
    return [{ title, dangerous: true, action: () => void this.deleteSelectedFiles() }]
  }

  /**
   * The date range is worked out for the moment the request carries, not for the present one. A
   * row without a file makes the parsing throw, so the whole page of rows fails with it.
   */
  private async loadFilePage(page: PageRequest<LibraryFile>) {
    const query = { path: this.queryPath, data: this.buildQuery(page.askedAt) }
    const answer = await queryPage(this.session, query, page, ({ id }) => id)
    return answer.map(parseLibraryRow)
  }

  /**
   * A directory entered from the results is listed like any other. `buildQuery` tests the same
   * condition, and the two must change together, or a path would get the other one's data.
   */
  private get queryPath() {
    return this.criteria && !this.directories.current ? 'file/search' : 'file/batch-get'
  }

  private buildQuery(askedAt: Date): JsonMap {
    const { args, box, criteria, dates, directories, people } = this
    const { customer_id = 0 } = args
    if (criteria && !directories.current) return criteria.request
    const [from, to] = dates.rangeAt(askedAt)
    // Within a search, a `kind` of 0 stands for all trees, so `||` goes on to that of the open
    // directory: 0 with a directory of kind 1 sends 1. Outside a search the box is sent. Empty
    // ends of the date range become null.
    return {
      kind: criteria ? criteria.kind || directories.current?.kind : box,
      parent_id: directories.currentId,
      ...people.toQuery(),
      ...dates.toQuery(askedAt),
      customer_id,
      create_time_begin: from || null,
      create_time_end: to || null,
      ...(criteria && { full_path: true }),
    }
  }

  /**
   * Directories open in place, files on a page of their own. That page reports edits through
   * `onChanged` while it is open, and its result tells whether the file has left its place.
   */
  private async openFileRow(file: LibraryFile) {
    if (isDirectory(file)) return this.directories.enter(file)
    const { picking } = this
    const onChanged = (changed: LibraryFile) => this.tell([changed], 'edited')
    const hasLeft = await pages.push<boolean>('/file/details', { file, picking, onChanged })
    if (hasLeft) this.tell([file], 'gone')
  }

  private swipeActionsOf(file: LibraryFile): SwipeAction[] {
    const remove = {
      title: translateKey('public.delete'),
      dangerous: true,
      confirmText: translateKey('public.confirm_deletion'),
      action: () => this.deleteFileRow(file),
    }
    const restore: SwipeAction = {
      title: translateKey('file.reduction'),
      colour: 'green',
      confirmText: translateKey('file.confirm_restore'),
      action: () => this.restoreFileRow(file),
    }
    const operate = {
      title: translateKey('public.operate'),
      action: () => showActionGrid(this.actionsOf(file).ofRow),
    }
    // `mayDelete` refuses deleted entries and restoring requires them, so a row never offers both.
    // Restoring is further limited to the owner or creator.
    const mayRestore = isDeleted(file) && isOwnFile(file)
    return [...(mayDelete(file) ? [remove] : []), ...(mayRestore ? [restore] : []), operate]
  }

  private actionsOf(file: LibraryFile) {
    return new FileActions(file, {
      onChanged: (changed) => this.tell([changed], 'edited'),
      onLeft: () => this.tell([file], 'gone'),
    })
  }

  private async addFilesToDirectory() {
    // Read before anything is awaited: the user may open another directory while choosing files,
    // and the upload must still go where it was begun.
    const { place } = this
    if (!(await this.library.prepareUpload())) return
    const files = await chooseFiles({ multiple: true })
    await this.library.uploadFiles(place.directory, files, (added) => this.addRow(place, added))
  }

  private async createDirectory() {
    const { place } = this
    const isCompany = place.box === boxes.company.value
    // Outside the company's box the new directory joins the user's own tree, so one made within
    // the shared box is sent with kind 1.
    const added = await this.library.createDirectory({
      parent_id: place.directory,
      kind: isCompany ? fileKinds.companyDirectory : fileKinds.ownDirectory,
      customer_id: this.args.customer_id ?? 0,
    })
    if (added) this.addRow(place, added)
  }

  /** What the list shows. The user may have gone elsewhere when something is done. */
  private get place(): Place {
    return { box: this.box, directory: this.directories.currentId }
  }

  /**
   * Box and directory must both be unchanged. A file uploaded to directory 12 gets no row here if
   * the user has moved on to 15 in the meantime.
   */
  private addRow({ box, directory }: Place, file: LibraryFile) {
    const { place } = this
    if (box === place.box && directory === place.directory) this.list.putRow(file)
  }

  /** All lists hear of it, and this one with them. */
  private tell(files: readonly LibraryFile[], change: FilesChanged['change']) {
    fireAppEvent(new FilesChanged(files, change))
  }

  private follow({ files, change }: FilesChanged) {
    const { list } = this
    if (change === 'gone') return list.removeRows(files.map(list.rowKey))
    for (const file of files) {
      const row = list.findRow(list.rowKey(file))
      // Lists differ in what else they tell of an entry.
      const { name, note, edited_by, editor_name, edited_at } = file
      // `putRow` also adds rows, as `addRow` shows, so entries that this list doesn't hold must be
      // passed over.
      if (row) list.putRow({ ...row, name, note, edited_by, editor_name, edited_at })
    }
  }

  private async deleteFileRow(file: LibraryFile) {
    if (!(await this.library.requestFileDelete(file))) return
    this.tell([file], 'gone')
    showSuccessToast(translateKey('customer.successfully_deleted'))
  }

  /**
   * A restored entry counts as gone, because it leaves the deleted ones. Nothing tells the list it
   * returns to, which shows it only after asking the server again.
   */
  private async restoreFileRow(file: LibraryFile) {
    if (!(await this.library.restoreLibraryFile(file))) return
    this.tell([file], 'gone')
    showSuccessToast(translateKey('file.restoration_succeeded'))
  }

  /**
   * Selected rows that the user may not delete are left out without a word: of five with two
   * deletable, two are deleted. The two messages tell an empty selection from one with nothing
   * deletable. Declining or failing returns before multi-select mode is left, so the user can try
   * again.
   */
  private async deleteSelectedFiles() {
    const { selectedRows } = this.list
    const files = selectedRows.filter(mayDelete)
    if (!selectedRows.length) return showInfoToast(translateKey('common.dict_hint_text'))
    if (!files.length) return showWarningToast(translateKey('file.cannot_delete_selected'))
    if (!(await this.library.confirmFileDelete())) return
    if (!(await this.library.deleteFiles(files))) return
    this.list.selection.exitMultiSelectMode()
    this.tell(files, 'gone')
    showSuccessToast(`${translateKey('message.operation_complete')}!`)
  }
}
