/*
 * A block type of a name alone; `cost` borrows the forms of such a part.
 */
import type { BlockType } from '../../model/block-type'

export default { name: 'layout' } satisfies BlockType
