import { Model } from '@/core/model'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { OperatorFilter } from '@/bills/list/operator-filter'
import { hasUserRight } from '@/bills/rights'
import { OptionFilter } from '@/ui/filter-bar/list-filter'
import { OptionMenu } from '@/ui/filter-bar/option-menu'
import { createOptionTreeNode } from '@/ui/filter-bar/option-tree'
import { queryPage } from '@/ui/lists/list-query'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { boxes, rights } from '../boxes'
import {
  fileKinds,
  isDirectory,
  parseLibraryFile,
  parseLibraryRow,
  type LibraryFile,
} from '../library-file'
import { DirectoryBrowser } from './directory-browser'

const TOP = -1

/** The directories that something can be moved to. */
export class DirectoryPicker extends Model {
  readonly list = new PagedRows<LibraryFile>({
    rowKey: ({ id }) => id ?? 0,
    pageSize: 20,
    query: (page) => this.loadPickerDirectories(page),
    open: (directory) => this.directories.enter(directory),
  })
  readonly directories: DirectoryBrowser = new DirectoryBrowser(this.list)
  readonly trees: OptionFilter
  readonly people = new OperatorFilter(moduleIds.file, { single: true })
  private readonly session = currentSession()

  /** `moved`: what a place is looked for. */
  constructor(private readonly moved?: LibraryFile) {
    super()
    // Nobody means to show his own directory to all colleagues by moving it no further than the first list.
    const start = moved?.kind === fileKinds.ownDirectory ? boxes.own : boxes.company
    this.trees = new OptionFilter(
      new OptionMenu(
        [boxes.company, boxes.own, boxes.shared].map((tree) =>
          createOptionTreeNode({
            name: translateKey(tree.name),
            value: tree.value,
            isSelected: tree === start,
          }),
        ),
      ),
      { toQuery: (kind) => ({ kind }) },
    )
  }

  get filters() {
    return [this.trees, this.people]
  }

  /** The open directory, or the top of a tree; undefined where nothing can be put. */
  get target(): LibraryFile | undefined {
    const { moved } = this
    const { current, path } = this.directories
    // A directory that lay in itself could never be opened again.
    if (moved && path.some(({ id }) => id === moved.id)) return undefined
    if (current || !moved || !isDirectory(moved)) return current
    const tree = this.trees.value
    if (tree === boxes.company.value) return topOf(fileKinds.companyDirectory, rights.addToCompany)
    // What goes to the top of a colleague's tree would turn up in the user's own.
    if (tree !== boxes.own.value || !this.people.isOwn) return undefined
    return topOf(fileKinds.ownDirectory, rights.addDirectory)
  }

  private async loadPickerDirectories(page: PageRequest<LibraryFile>) {
    const data = {
      ...Object.assign({}, ...this.filters.map((filter) => filter.toQuery(page.askedAt))),
      parent_id: this.directories.currentId,
      dir_only: true,
    }
    const rows = await queryPage(this.session, { path: 'file/batch-get', data }, page)
    return rows.map(parseLibraryRow).filter(isDirectory)
  }
}

const topOf = (kind: number, right: number) => ({
  ...parseLibraryFile({}),
  id: TOP,
  kind,
  can_add: hasUserRight(right),
})
