/*
 * Joins the panel, editor, loader and payload builder of attachments. `pictures` spreads this
 * object, so a property added here reaches it too.
 */
import FilesPanel from '../../attachments/FilesPanel.vue'
import { buildFilesPayload } from '../../attachments/save-files'
import { loadFiles } from '../../attachments/stored-files'
import type { BlockType } from '../../model/block-type'
import FilesEdit from './FilesEdit.vue'

export default {
  name: 'files',
  caption: 'common.attachment_file',
  fileKind: 'file',
  view: FilesPanel,
  edit: FilesEdit,
  loadFiles,
  buildPayload: buildFilesPayload,
} satisfies BlockType
