/**
 * The browser's command opens only quotations that say so: lets the one at the cursor do it, and answers whether there is
 * one.
 */
export function markQuotation(editor: Element | undefined): boolean {
  const selection = editor?.ownerDocument.getSelection()
  let quotation: Element | undefined
  let node = selection?.rangeCount ? selection.getRangeAt(0).startContainer : null
  for (; node && node !== editor; node = node.parentNode) {
    if (node.nodeName === 'BLOCKQUOTE') quotation = node as Element
  }
  quotation?.setAttribute('type', 'cite')
  return !!quotation
}
