/*
 * Builds the action menus for one library entry, either as a row in a list or as a file on its own
 * page. What each menu offers depends on the user's rights and on the entry itself, and is worked
 * out anew at each access. Actions that alter the entry or take it away run through the library,
 * and the listener hears of them only once they have succeeded. Sharing and mailing leave the
 * listener out.
 */
import { hasUserRight } from '@/bills/rights'
import { mailAttachment, shareAttachment } from '@/ui/attachments/downloads'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { rights } from './boxes'
import { fileLibrary } from './file-library'
import { isDirectory, isOwnFile, mayDelete, toAttachment, type LibraryFile } from './library-file'

interface FileListener {
  onChanged(file: LibraryFile): void
  /** The entry is no longer where it was. */
  onLeft(): void
}

/** What the user may do with an entry of the library. */
export class FileActions {
  private readonly library = fileLibrary()

  constructor(
    private readonly file: LibraryFile,
    private readonly listener: FileListener,
  ) {}

  /** For an entry in a list. */
  get ofRow(): ActionMenuEntry[] {
    const { file } = this
    const isOwn = isOwnFile(file)
    // With all rights, the user's own file gets six entries: three common ones, rename, move and
    // mail. Somebody else's directory, without the right to distribute, gets the note alone.
    return [
      ...this.common,
      ...(isOwn ? [this.rename] : []),
      ...(isOwn && hasUserRight(rights.move) ? [this.move] : []),
      ...this.mail,
    ]
  }

  /** For a file on its own page. */
  get ofDetails(): ActionMenuEntry[] {
    return [...this.common, ...this.mail, ...(mayDelete(this.file) ? [this.remove] : [])]
  }

  private get common(): ActionMenuEntry[] {
    const { file, library } = this
    const share = menuEntry('file.share', 'share', () => shareAttachment(toAttachment(file)))
    const note = menuEntry('file.callout', 'label', () =>
      this.change(library.editLibraryFileNote(file)),
    )
    const distribute = menuEntry('file.distribution', 'send', () =>
      this.leave(library.distributeLibraryFile(file)),
    )
    return [
      ...(isDirectory(file) ? [] : [share]),
      note,
      ...(hasUserRight(rights.distribute) ? [distribute] : []),
    ]
  }

  private get rename() {
    return menuEntry('file.rename', 'drive_file_rename_outline', () =>
      this.change(this.library.renameLibraryFile(this.file)),
    )
  }

  private get move() {
    return menuEntry('file.transfer_directory', 'drive_file_move', () =>
      this.leave(this.library.moveLibraryFile(this.file)),
    )
  }

  private get mail() {
    // A list rather than a single entry, so that both menus can spread it even when it is empty.
    if (isDirectory(this.file) || !hasUserRight(rights.mail)) return []
    return [
      menuEntry('customer.send_email', 'email', () => mailAttachment(toAttachment(this.file))),
    ]
  }

  private get remove() {
    const action = () => this.leave(this.library.deleteLibraryFile(this.file))
    return { ...menuEntry('public.delete', 'delete', action), dangerous: true }
  }

  /**
   * Undefined leaves the listener uncalled. `file` still holds the object from the constructor; a
   * new one reaches only the listener.
   */
  private async change(changing: Promise<LibraryFile | undefined>) {
    const changed = await changing
    if (changed) this.listener.onChanged(changed)
  }

  /**
   * On false or a rejection the entry counts as still in its place.
   */
  private async leave(leaving: Promise<boolean>) {
    if (await leaving) this.listener.onLeft()
  }
}
