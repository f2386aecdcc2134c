/*
 * Gives links a view, but no editor and no payload builder.
 */
import type { BlockType } from '../../model/block-type'
import LinkView from './LinkView.vue'

export default { name: 'link', view: LinkView } satisfies BlockType
