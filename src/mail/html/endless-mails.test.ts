// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { withoutEndlessTags } from './endless-mails'
import { sanitizeMailHtml } from './safe-html'

const repeat = (count: number, write: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => write(index)).join('')
const paragraphs = '<p>x'.repeat(300)

it.each([
  ['open', (tag: string) => tag],
  ['closed in a comment', (tag: string) => `${tag}<!--</b>-->`],
  ['closed in another tag', (tag: string) => `${tag}<img title="></b>"><img alt=</b>`],
  ['closed in mere text', (tag: string) => `${tag}<xmp></b></xmp>`],
  ['closed where that does nothing', (tag: string) => `${tag}<table></b></table>`],
])('a mail whose tags are %s keeps no browser busy', (_, write) => {
  // The ids differ because a parser keeps at most three identical open tags to repeat. Left alone,
  // 300 of them in 300 paragraphs would make some 90,000 elements.
  const html = withoutEndlessTags(`<p>${repeat(300, (id) => write(`<b id=${id}>`))}${paragraphs}`)
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  expect(body.querySelectorAll('*').length).toBeLessThan(3000)
  expect(body.textContent).toContain('x'.repeat(300))
})

it('tags that are nested without end leave the words', () => {
  // Browsers don't repeat a div, so turning tags into spans is no help here: all tags give way to
  // spaces, which keep the words apart.
  expect(withoutEndlessTags('<div>word'.repeat(100_000)).trim().split(/\s+/)).toHaveLength(100_000)
})

it('a mail with thousands of rules for thousands of paragraphs comes without them', () => {
  const write = (count: number) =>
    sanitizeMailHtml(`<style>${'p, p { color: red }'.repeat(count)}</style>${'<p>x'.repeat(6000)}`)
  // Some 1,000 selectors on 6,000 elements make 6 million tries, below the limit of 30 million;
  // 6,000 rules make 72 million.
  expect(write(500)).toContain('color')
  expect(write(6000)).not.toContain('color')
})

it('a long mail with what people write stays as it is', () => {
  const answer =
    '<div><font size=2><b>Dear</b> Anna,<p>yes</font><table><tr><td><i>500<td>mugs</i></table>'
  // Each answer closes what it opens, if in the wrong order, so little more than the sixty
  // quotations is ever open at once.
  const quoted = '<blockquote>'.repeat(60) + `${answer}<br></div>`.repeat(3000)
  expect(withoutEndlessTags(quoted)).toBe(quoted)
})
