import { editModes } from '@/core/edit-modes'
import type { JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import type { BillFile } from './bill-file'

/**
 * Since the bill was loaded. `preset`: the form gives it to a new bill, which is nothing that a user could lose.
 * `dropped`: taken away again before the server has heard of it.
 */
type DirectoryState = 'unchanged' | 'preset' | 'added' | 'changed' | 'removed' | 'dropped'

const modeOf: Record<DirectoryState, number> = {
  unchanged: editModes.asBefore,
  preset: editModes.added,
  added: editModes.added,
  changed: editModes.changed,
  removed: editModes.removed,
  dropped: editModes.asBefore,
}

/** A place among the files of a bill, to which those belong that name it. */
export class FileDirectory extends Model {
  /** Under which the server knows its files until the next save. */
  private storedName: string

  constructor(
    public dirname: string,
    public editState: DirectoryState = 'added',
    /** The row of a part whose files it holds; empty: those of the bill. */
    readonly rec_guid = '',
    /** The server's. */
    readonly id = -1,
  ) {
    super()
    this.storedName = dirname
  }

  /** Each name stands for one directory. */
  isSameAs({ rec_guid, dirname }: FileDirectory) {
    return rec_guid === this.rec_guid && dirname === this.dirname
  }

  /** Whether the user has done something to it. */
  get isModified() {
    return ['added', 'changed', 'removed'].includes(this.editState)
  }

  /** Those of the files from the server that still name it as it is there. A lost save may have renamed it. */
  findLeftBehind(files: readonly BillFile[], storedName = this.storedName) {
    this.storedName = storedName
    return this.editState === 'changed' ? this.findNaming(storedName, files) : []
  }

  /** What the user has put in, which goes along when somebody else renames the directory. */
  findAdded(files: readonly BillFile[]) {
    return this.findNaming(this.dirname, files).filter(({ editState }) => editState === 'added')
  }

  private findNaming(name: string, files: readonly BillFile[]) {
    return files.filter(
      ({ catalog, rec_guid }) => catalog === name && (rec_guid ?? '') === this.rec_guid,
    )
  }

  rename(dirname: string) {
    this.dirname = dirname
    if (this.editState === 'unchanged') this.editState = 'changed'
    if (this.editState === 'preset') this.editState = 'added'
  }

  /** What a save sends. */
  fileDirectoryToSavePayload(of: { moduleid: number; billid: number; catalogid: number }): JsonMap {
    const { dirname, editState, id, rec_guid } = this
    const { moduleid, billid, catalogid } = of
    return {
      edit_mode: modeOf[editState],
      fields: { filedirid: id, dirname, moduleid, billid, recguid: rec_guid, catalogid },
    }
  }
}
