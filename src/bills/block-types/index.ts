/*
 * Registers the default export of each folder's `index.ts` as soon as this is imported.
 */
import { registerBlockTypes, type BlockType } from '../model/block-type'

const folders = import.meta.glob<BlockType>('./*/index.ts', { eager: true, import: 'default' })

registerBlockTypes(Object.values(folders))
