/*
 * Turns the edit states of a block's files and directories into the entry that the save body has
 * under the block's name, leaving out whatever is unchanged.
 */
import { editModes } from '@/core/edit-modes'
import type { JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '../model/bill-block'
import { filesModuleOf } from '../model/module'

/** What was done to the files of the part, or to those of a row of the part above. */
export function buildFilesPayload(block: BillBlock, row?: RecordRowModel): JsonMap {
  const parent = row?.data
  const { name, catalog_id, origin, entry, bill, above } = block
  // Those of a row that is gone go with it.
  const records = parent ? [parent] : above?.recordsOf()
  const owners = new Set<unknown>(records?.map((record) => block.guidOf(record)))
  // Without a row and a part above, the block belongs to the bill itself and everything counts.
  // Otherwise an item counts only if its rec_guid is that of a record still there.
  const isAsked = ({ rec_guid }: { rec_guid: string | undefined }) =>
    (!parent && !above) || owners.has(rec_guid)
  const files = block.files.filter(isAsked)
  const data = (['added', 'removed'] as const).flatMap((state) =>
    files
      .filter(({ editState }) => editState === state)
      .map((file) => ({
        edit_mode: editModes[state],
        file_type: file.uploadKind,
        row_id: newDatedGuid(),
        fields: file.attachmentToMap(),
        log_Info: '',
      })),
  )
  const owner = {
    moduleid: filesModuleOf(bill.model.module),
    billid: bill.id,
    catalogid: catalog_id,
  }
  const directories = block.directories.filter(isAsked)
  // Removed directories follow all the others. If one is removed and another added under its name,
  // the added one is sent first.
  const directory = [
    ...directories.filter(({ editState }) => ['preset', 'added', 'changed'].includes(editState)),
    ...directories.filter(({ editState }) => editState === 'removed'),
  ].map((one) => one.fileDirectoryToSavePayload(owner))
  const file_id = origin === 'customForm' ? Number(entry.id) : catalog_id
  return { [name]: { file_id, data, directory } }
}
