import { markRaw, type Component } from 'vue'
import type { JsonMap } from '@/core/json'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { AttachmentKind } from '@/ui/attachments/attachment-file'
import type { BillBlock } from './bill-block'
import type { TableForms } from './table-forms'

/** So long a save waits for what is only asked to warn the user, in milliseconds. */
export const LONGEST_CHECK = 5000

/**
 * What a part consists of. `rows`: a list of records; `card`: one record; `cost`: one with what the bill costs and brings
 * in; `comments`: what people wrote; `files` and `pictures`: attachments; `product_pictures`: one picture of each type;
 * `summary`: the goods put together as the customs want them; `link`: what other modules know; `group`: several parts in
 * one; `layout`: only names a form.
 */
export type BlockTypeName =
  | 'rows'
  | 'card'
  | 'cost'
  | 'comments'
  | 'files'
  | 'pictures'
  | 'product_pictures'
  | 'summary'
  | 'link'
  | 'group'
  | 'layout'

/** All that differs between parts because they consist of something else. Each type has a folder in `block-types/`. */
export interface BlockType {
  name: BlockTypeName
  /** What such a part is called where the server doesn't say it: a translation key. */
  caption?: string
  /** It holds one record and no list of them. */
  isCard?: boolean
  /** Its records are put together from others, all at once. */
  isMadeAtOnce?: boolean
  /** It consists of such files. */
  fileKind?: AttachmentKind
  /** It stands beside the fields of the record that it belongs to, and has no tab where that one is edited. */
  isBesideFields?: boolean
  /** Shows it. The component gets `block` and, where it belongs to a record of the part above, that one as `parent`. */
  view?: Component
  /**
   * Changes it, with the same properties and `edited`, the bill; `parent` is the model of the record. Missing: it is only
   * shown.
   */
  edit?: Component
  /** Gets its files, or those of a record of the part above. */
  loadFiles?: (block: BillBlock, parent?: JsonMap) => Promise<void>
  /** The forms of another part, in which its record shows as well. */
  findOtherForms?: (block: BillBlock) => TableForms | undefined
  /** Whether a copy of the bill takes its records over. */
  isCopied?: (block: BillBlock) => boolean
  /** Answers whether the user wants the bill saved with its records as they are. */
  confirmSave?: (block: BillBlock, signal?: AbortSignal) => Promise<boolean>
  /** What a save says of it. `parent`: only what belongs to this record of the part above. */
  buildPayload?: (block: BillBlock, parent?: RecordRowModel) => JsonMap
}

const types = new Map<BlockTypeName, BlockType>()

export function registerBlockTypes(added: readonly BlockType[]) {
  for (const type of added) types.set(type.name, markRaw(type))
}

export function findBlockType(name: BlockTypeName) {
  const type = types.get(name)
  if (type) return type
  throw new Error(`nobody knows parts that consist of ${name}`)
}
