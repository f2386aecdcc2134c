import { editModes } from '@/core/edit-modes'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { plainChangeLine } from '@/bills/edit/save/change-log'
import { buildBlockSavePayload, buildCustomTablePayload } from '@/bills/edit/save/save-body'
import { toFilledField } from '@/bills/edit/save/saved-value'
import type { Bill } from '@/bills/model/bill'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { TrackingConfig } from './tracking-config'

interface ChangeLog {
  separator: string
  /** Pictures are only named: nobody could read their bytes. */
  namesPictures?: boolean
}

/** What a save sends of a follow-up: the changed fields alone, and its steps, tables and files. */
export function buildTrackingPayload({ head, blocks }: Bill, config: TrackingConfig): JsonMap {
  const { track_id } = config
  const rowOf = (row: RecordRowModel, log: ChangeLog) => toEntry(row, config, log)
  const steps = blocks.filter(({ kind, origin }) => origin === 'fixed' && kind.type === 'rows')
  return {
    track_id,
    data: {
      ...(head && rowOf(head, { separator: '; ' })),
      sub_data: steps.map(({ entry, table }) => ({
        track_id: Number(entry.track_id),
        data: [...table.rows.values()]
          .filter(({ isModified }) => isModified)
          .map((row) => rowOf(row, { separator: ' ', namesPictures: true })),
      })),
      customize_table: blocks
        .filter(({ origin }) => origin === 'customTable')
        // They belong to the follow-up itself.
        .map((block) => buildCustomTablePayload(block, '')),
      customize_form: blocks
        .filter(({ origin }) => origin === 'customForm')
        .map((block) => ({
          name: 'attachment',
          object: Object.values(buildBlockSavePayload(block)),
        })),
    },
  }
}

function toEntry(
  row: RecordRowModel,
  { track_name, source_key }: TrackingConfig,
  { separator, namesPictures }: ChangeLog,
) {
  // What a new record begins with nobody has changed, and the server lacks it all the same. Its key it gets there.
  const isBegun = ({ definition, value }: FormField) =>
    row.isNew && value !== undefined && definition.dataKey !== source_key
  const sent = row.fields.filter((field) => field.assigned || isBegun(field))
  const lines = sent
    .filter(({ fieldType }) => namesPictures || fieldType !== 'ftImage')
    .map((field) => plainChangeLine(field) + separator)
  return {
    edit_mode: row.isNew ? editModes.added : editModes.changed,
    id: Math.max(row.recordId, 0),
    fields: sent.map(toFilledField),
    log_Info: `${translateKey('task.app_edit')}${track_name} ${lines.join('')}`,
  }
}
