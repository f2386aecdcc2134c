import { expect, it } from 'vitest'
import { alignColumns } from './mail-body'

it.each([
  ['Item    Qty\nMug     500', 'pre'],
  [`Item    Qty\nMug     500\n${'long '.repeat(30)}`, 'pre-wrap'],
  ['Dear Anna,\n\n    thank you.\nBest   regards', undefined],
])('shows a plain mail in letters of one width if it has columns: %#', (text, space) => {
  const found = /monospace.*white-space: ([\w-]+)/.exec(alignColumns(`<pre>${text}</pre>`))
  expect(found?.[1]).toBe(space)
})
