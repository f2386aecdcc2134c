import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { BlockKind } from './block-kind'

/** Shows what the numbers of some fields stand for. */
export function rewriteBlockText({ choices, rewrite }: BlockKind) {
  return (text: string, fieldName: string, data: JsonMap) => {
    const captions = choices?.[fieldName]
    if (captions) return translateKey(captions[Number(data[fieldName])] ?? '')
    return rewrite ? rewrite(text, fieldName, data) : text
  }
}
