import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showWarningToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { BillFile } from '../model/bill-file'
import type { BillBlock } from '../model/bill-block'
import { FileDirectory } from '../model/file-directory'
import { loadFiles } from './stored-files'
import { addFiles } from './uploads'

/** The files of a bill in their directories, or its pictures. What is done to them goes to the server with the bill. */
export class FilesPart extends Page {
  /** What is in front: 0 shows all files, then come the directories. */
  tab = 0

  constructor(
    readonly block: BillBlock,
    /** The row of the part above whose files these are. */
    private readonly parent?: JsonMap,
  ) {
    super()
  }

  get directories() {
    return this.block.directoriesOf(this.parent)
  }

  get tabs() {
    return [translateKey('common.all'), ...this.directories.map(({ dirname }) => dirname)]
  }

  private get directory(): FileDirectory | undefined {
    return this.directories[this.tab - 1]
  }

  /** Those of the directory in front. */
  get files() {
    const { directory } = this
    return this.allFiles.filter(({ catalog }) => !directory || catalog === directory.dirname)
  }

  get directoryActions(): ActionMenuEntry[] {
    const { directory } = this
    return [
      menuEntry('common.addDir', 'create_new_folder', () => this.addDirectory()),
      ...(directory
        ? [
            menuEntry('common.modifyDir', 'edit', () => this.renameFileDirectory(directory)),
            menuEntry('common.deleteDir', 'delete', () => this.deleteFileDirectory(directory)),
          ]
        : []),
    ]
  }

  add() {
    const { block, guid, directory } = this
    const values = {
      catalog_id: block.catalog_id,
      rec_guid: guid,
      catalog: directory?.dirname ?? '',
    }
    return addFiles(block, () => new BillFile(block.type.fileKind ?? 'file', values))
  }

  /** Takes away those of all directories: they come in front first, so that nobody loses what he doesn't see. */
  async clearAllAttachments() {
    this.tab = 0
    if ((await showConfirmDialog(translateKey('common.clear_ask'))) !== 'yes') return
    for (const file of this.files) file.markAttachmentRemoved()
  }

  protected override async load() {
    await loadFiles(this.block, this.parent)
    // Somebody else may have deleted the directory in front.
    if (!this.directory) this.tab = 0
  }

  private async addDirectory() {
    const name = await this.askForName()
    if (!name) return
    this.block.directories.push(new FileDirectory(name, 'added', this.guid))
    this.tab = this.directories.length
  }

  private async renameFileDirectory(directory: FileDirectory) {
    const { dirname } = directory
    const name = await this.askForName(dirname)
    if (!name) return
    const question = translateKey('common.directory_rename_confirm', dirname, name)
    if ((await showConfirmDialog(question)) !== 'yes') return
    for (const file of this.filesIn(directory)) file.catalog = name
    directory.rename(name)
  }

  /** Its files go with it, or lie in no directory any more. */
  private async deleteFileDirectory(directory: FileDirectory) {
    const { dirname } = directory
    const question = translateKey('common.directory_delete_confirm', dirname)
    if ((await showConfirmDialog(question)) !== 'yes') return
    const files = this.filesIn(directory)
    if (files.length) {
      const also = translateKey('common.directory_delete_file_confirm', dirname)
      const answer = await showConfirmDialog(also)
      if (!answer) return
      const isRemoved = answer === 'yes'
      for (const file of files) {
        if (isRemoved) file.markAttachmentRemoved()
        else moveOut(file)
      }
      if (!isRemoved) directory.dirname = ''
    }
    this.tab = 0
    directory.editState = directory.id > 0 ? 'removed' : 'dropped'
  }

  /** Each name stands for one directory. */
  private async askForName(initialText = '') {
    const title = translateKey('common.input_directory_name')
    const text = await showTextInputSheet(title, {
      initialText,
      minimumLines: 1,
      maximumLines: 1,
      maximumLength: 100,
    })
    const name = text?.trim()
    if (!name || name === initialText) return undefined
    if (!this.directories.some(({ dirname }) => dirname === name)) return name
    showWarningToast(translateKey('common.directory_exist'))
    return undefined
  }

  private get guid() {
    return this.block.guidOf(this.parent)
  }

  private get allFiles() {
    return this.block.filesOf(this.parent)
  }

  private filesIn({ dirname }: FileDirectory) {
    return this.allFiles.filter(({ catalog }) => catalog === dirname)
  }
}

function moveOut(file: BillFile) {
  file.catalog = ''
  if (file.editState === 'unchanged') file.editState = 'changed'
}
