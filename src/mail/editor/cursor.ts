/** Runs a command that changes no text. Chromium moves the cursor to the beginning of a line that becomes a list. */
export function keepCursor(page: Document, run: () => void) {
  const selection = page.getSelection()
  if (!selection?.isCollapsed) return run()
  const place = countTextBefore(selection)
  run()
  let left = place - countTextBefore(selection)
  const start = selection.anchorNode
  if (left <= 0 || !start) return
  const texts = page.createTreeWalker(page.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = start
  let text = start.nodeValue === null ? texts.nextNode() : start
  while (text?.nodeValue && left > text.nodeValue.length) {
    left -= text.nodeValue.length
    text = texts.nextNode()
  }
  if (text) selection.collapse(text, left)
}

function countTextBefore({ anchorNode, anchorOffset }: Selection) {
  if (!anchorNode?.ownerDocument) return 0
  const before = anchorNode.ownerDocument.createRange()
  before.setEnd(anchorNode, anchorOffset)
  return before.toString().length
}
