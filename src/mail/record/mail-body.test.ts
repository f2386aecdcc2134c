// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { alignColumns, htmlToPlainText } from './mail-body'

it.each([
  ['Item    Qty\nMug     500', 'pre'],
  [`Item    Qty\nMug     500\n${'long '.repeat(30)}`, 'pre-wrap'],
  ['Dear Anna,\n\n    thank you.\nBest   regards', undefined],
])('shows a plain mail in letters of one width if it has columns: %#', (text, space) => {
  const found = /monospace.*white-space: ([\w-]+)/.exec(alignColumns(`<pre>${text}</pre>`))
  expect(found?.[1]).toBe(space)
})

it.each([
  ['<div>Hi Anna,<div><br></div><div>we need:</div></div><p>mugs', 'Hi Anna,\n\nwe need:\nmugs'],
  ['<table><tr><td>Mug</td><td>500</td></tr><tr><td>Pan</td>', 'Mug\t500\n\tPan'],
  ['<style>p { color: red }</style>1\n  2', '1\n  2'],
])('keeps the lines of %j as text', (html, text) => {
  expect(htmlToPlainText(html)).toBe(text)
})
