/** Runs a command that changes no text. Chromium moves the cursor to the beginning of a line that becomes a list. */
export function keepCursor(page: Document, run: () => void) {
  const selection = page.getSelection()
  if (!selection?.isCollapsed) return run()
  const place = textBefore(selection).length
  run()
  moveOn(selection, place - textBefore(selection).length)
}

/** Puts the cursor behind a text if the page begins with that. */
export function putCursorBehind(text: string, page: Document) {
  const selection = page.getSelection()
  if (!text || !selection || !page.body.textContent.startsWith(text)) return
  selection.collapse(page.body, 0)
  moveOn(selection, text.length)
}

/** All that stands before the cursor. */
export function textBefore({ anchorNode, anchorOffset }: Selection) {
  if (!anchorNode?.ownerDocument) return ''
  const before = anchorNode.ownerDocument.createRange()
  before.setStart(anchorNode.ownerDocument.body, 0)
  before.setEnd(anchorNode, anchorOffset)
  return before.toString()
}

function moveOn(selection: Selection, length: number) {
  let left = length
  const start = selection.anchorNode
  if (left <= 0 || !start?.ownerDocument) return
  const texts = start.ownerDocument.createTreeWalker(start.ownerDocument.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = start
  let text = start.nodeValue === null ? texts.nextNode() : start
  while (text?.nodeValue && left > text.nodeValue.length) {
    left -= text.nodeValue.length
    text = texts.nextNode()
  }
  if (text) selection.collapse(text, left)
}
