/*
 * A block type with a view only: it sets no editor and no payload builder.
 */
import type { BlockType } from '../../model/block-type'
import GroupView from './GroupView.vue'

export default { name: 'group', view: GroupView } satisfies BlockType
