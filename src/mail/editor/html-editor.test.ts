// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { HtmlEditor } from './html-editor'

/** Does what the frame does once it has loaded the editor's page. */
function load(editor: HtmlEditor) {
  const frame = document.body.appendChild(document.createElement('iframe'))
  const page = frame.contentDocument
  page?.write(editor.page)
  const root = page?.getElementById('editor')
  const cursor = page?.getSelection()
  if (!page || !root || !cursor) throw new Error('no page')
  // jsdom has no commands.
  const commands = { execCommand: () => true, queryCommandState: () => false }
  // `attach` calls the first, and each change of the selection asks the second.
  editor.attach(Object.assign(page, commands), root)
  return { root, cursor }
}

it.each([
  ['another signature', '<p>My <b>words</b></p><p>Joy</p>', 'words', 2],
  ['another text', '<p>Dear Ann</p><p>Joy</p>', undefined, 0],
])('the cursor stays where it was above %s', (_, html, text, place) => {
  // The cursor stands behind "My wo". The first replacement begins with that too, so the cursor
  // returns to offset 2 in "words"; the second does not, so nothing is selected.
  const editor = new HtmlEditor('<p>My <b>words</b></p><p>林悦</p>')
  const { root, cursor } = load(editor)
  cursor.collapse(root.querySelector('b')?.firstChild ?? null, 2)
  // Notes the text before the cursor, so the cursor must be set by now. The new page is only a
  // string until it is loaded again.
  editor.replaceContent(html)
  const { anchorNode, anchorOffset } = load(editor).cursor
  expect([anchorNode?.nodeValue, anchorOffset]).toEqual([text, place])
})
