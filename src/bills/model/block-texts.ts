/*
 * Makes the function that turns a stored field value into its shown text.
 */
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { BillBlock } from './bill'

/** Shows what the numbers of some fields stand for. */
export function rewriteBlockText(block: BillBlock) {
  const { choices, rewrite } = block.kind
  return (text: string, fieldName: string, data: JsonMap) => {
    const captions = choices?.[fieldName]
    // Captions go first: such a field never reaches `rewrite`, even when its number has none.
    if (captions) return translateKey(captions[Number(data[fieldName])] ?? '')
    return rewrite ? rewrite(text, fieldName, data, block) : text
  }
}
