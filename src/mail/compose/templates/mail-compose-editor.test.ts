// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { setCurrentSession, UserSession } from '@/core/session'
import { emptyLine } from '../../editor/html-editor'
import { MailComposeEditor } from './mail-compose-editor'

// A first line is a line break, or text before the first picture, table or quotation. The no-break
// space of `emptyLine` counts as text; the plain space before the fourth body's quotation does
// not.
it.each([
  ['<div>Dear Anna</div><table><tbody><tr><td>1</td></tr></tbody></table>', false],
  [`${emptyLine}<blockquote>Hi</blockquote>`, false],
  ['<div><br></div>', false],
  [' <blockquote>Hi</blockquote>', true],
  ['<div><img></div>Best regards', true],
  ['', true],
])('a stored mail that begins with %j gets an empty line: %s', async (body, isNeeded) => {
  // Without ids and with `ctEdit`, no loader sends a request.
  const session = new UserSession({ host: 'erp.example', port: 80 })
  setCurrentSession(session)
  const editor = new MailComposeEditor(session, 'ctEdit', [])
  await editor.prepareComposeEditor({ body })
  expect(editor.html.getEditorInnerHtml()).toBe((isNeeded ? emptyLine : '') + body)
})
