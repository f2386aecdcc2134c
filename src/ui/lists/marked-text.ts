/** The click ends the marking of a text with the mouse and is no tap on what the text stands in. */
export function marksText({ currentTarget }: MouseEvent) {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !(currentTarget instanceof Node)) return false
  return selection.containsNode(currentTarget, true)
}
