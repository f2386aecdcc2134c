/*
 * The same as `files`, except that `addFiles` lets the user choose images only.
 */
import type { BlockType } from '../../model/block-type'
import files from '../files'

export default {
  ...files,
  name: 'pictures',
  caption: 'common.attachment_image',
  fileKind: 'picture',
} satisfies BlockType
