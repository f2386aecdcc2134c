// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { sanitizeMailHtml } from '../html/safe-html'
import { stylePlainText, htmlToPlainText } from './mail-body'

// Columns need at least two lines with a gap of three blanks between words. The indented "
// thank you." is no such line, which leaves the third text with "Best   regards" alone, so it
// inherits its font. In the second, the row of 150 letters exceeds 120, so it wraps although its
// letters stay monospace.
it.each([
  ['Item    Qty\nMug     500', 'monospace', 'pre'],
  [`Item    Qty\nMug     500\n${'long '.repeat(30)}`, 'monospace', 'pre-wrap'],
  ['Dear Anna,\n\n    thank you.\nBest   regards', 'inherit', 'pre-wrap'],
])(
  'a plain mail brings its looks, with letters of one width for columns: %#',
  (text, font, space) => {
    const html = sanitizeMailHtml(`<pre>${text}</pre>`, stylePlainText)
    expect(/font(?:-family)?: (\w+).*white-space: ([\w-]+)/.exec(html)?.slice(1)).toEqual([
      font,
      space,
    ])
  },
)

it('no attribute becomes an element while columns are aligned', () => {
  // This text looks like a plain mail with two rows of columns, but it is only the value of a
  // title.
  const trap = '<pre>a    b\nc    d<meta http-equiv=refresh content=0;url=//x>\n</pre>'
  const html = sanitizeMailHtml(`<p title="${trap}">x</p><pre>a    b\nc    d</pre>`, stylePlainText)
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  expect([...body.children].map(({ tagName }) => tagName)).toEqual(['P', 'PRE'])
  expect(body.querySelector('p')?.title).toBe(trap)
})

// Breaks before the div, its br and the next div make three newlines, which shrink to one empty
// line. The trim takes the tab of the first cell only, so "Pan" keeps its own.
it.each([
  ['<div>Hi Anna,<div><br></div><div>we need:</div></div><p>mugs', 'Hi Anna,\n\nwe need:\nmugs'],
  ['<table><tr><td>Mug</td><td>500</td></tr><tr><td>Pan</td>', 'Mug\t500\n\tPan'],
  ['<style>p { color: red }</style>1\n  2', '1\n  2'],
])('keeps the lines of %j as text', (html, text) => {
  expect(htmlToPlainText(html)).toBe(text)
})
