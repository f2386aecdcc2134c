/** Opens a quotation at the cursor, so that one can answer in between; answers whether there was one. */
export function leaveQuotation(selection: Selection | null, editor: Element): boolean {
  const quotation = outermostQuotation(selection?.anchorNode ?? null, editor)
  if (!selection?.rangeCount || !quotation) return false
  const range = selection.getRangeAt(0)
  range.deleteContents()
  range.setEndAfter(quotation)
  const rest = range.extractContents()
  const line = editor.ownerDocument.createElement('p')
  line.append(editor.ownerDocument.createElement('br'))
  quotation.after(line, rest)
  selection.collapse(line, 0)
  return true
}

function outermostQuotation(start: Node | null, editor: Element) {
  let found: Element | undefined
  for (let node = start; node && node !== editor; node = node.parentNode) {
    if (node.nodeName === 'BLOCKQUOTE') found = node as Element
  }
  return found
}
