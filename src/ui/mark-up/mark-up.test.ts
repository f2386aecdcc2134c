/*
 * Pins down how mark-up is split into spans, how typed emoji become codes, and how a message
 * shrinks to a preview.
 */
import { expect, it } from 'vitest'
import { emojiTable, encodeEmojis } from './emoji'
import { chatPreviewText, parseMarkUp, type MarkUpSpan } from './mark-up'

const text = (content: string): MarkUpSpan => ({ kind: 'text', text: content })
const emoji = (content: string): MarkUpSpan => ({ kind: 'emoji', text: content })
const image = (address: string, name = ''): MarkUpSpan => ({ kind: 'image', address, name })
const link = (title: string, module_id: number, record_id: number): MarkUpSpan => ({
  kind: 'link',
  target: { title, module_id, record_id },
})

// What can't be read stays text, as an emoji number beyond the table does. A full web address is
// kept, while any other is encoded into a single path segment, so its slashes and question marks
// lose their meaning. A link without a title gets a general one, and a number that can't be read
// becomes 0.
it.each<[string, MarkUpSpan[]]>([
  ['', []],
  ['hi[emoji]3[/emoji]!', [text('hi'), emoji('😳'), text('!')]],
  ['[emoji]200[/emoji]', [text('[emoji]200[/emoji]')]],
  ['x[emoji]12[/emoji', [text('x[emoji]12')]],
  ['<b>x</b> [url]y[/url]', [text('<b>x</b> [url]y[/url]')]],
  ['[image]a1|a.jpg[/image]', [image('/file/download/0/a1', 'a.jpg')]],
  ['[image]HTTPS://x/a.png[/image]', [image('HTTPS://x/a.png')]],
  ['[image]../../app?a[/image]', [image('/file/download/0/..%2F..%2Fapp%3Fa')]],
  ['[link]t=SC-1|m=1700|i=88|e=x[/link]', [link('SC-1', 1700, 88)]],
  ['[link]m=5|i=x[/link]', [link('public.click_to_view', 5, 0)]],
  ['[link]t=a[image]b[/link]', [link('a[image]b', 0, 0)]],
  ['[link]t=a [emoji]1[/emoji]', [text('[link]t=a [emoji]1[/emoji]')]],
])('reads %s', (markUp, spans) => {
  expect(parseMarkUp(markUp)).toEqual(spans)
})

it('has 135 emoji, and sends those that are typed as codes', () => {
  expect(emojiTable.size).toBe(135)
  expect(new Set(emojiTable.values()).size).toBe(135)
  // The bear and the hand are in the table, but here a joiner and a skin tone follow them, so they
  // stay as typed.
  expect(encodeEmojis('好🙂💍🐻‍❄️👋🏽')).toBe('好[emoji]0[/emoji][emoji]134[/emoji]🐻‍❄️👋🏽')
  for (const [code, character] of emojiTable) {
    // The colour sign after the second character goes with it.
    expect(encodeEmojis(`${character}${character}\ufe0f`)).toBe(code + code)
  }
})

it('tells in one line what a message holds', () => {
  // Within a line, one placeholder covers everything from the first emoji to the last.
  expect(chatPreviewText('[emoji]1[/emoji] 和 [emoji]2[/emoji]')).toBe('[chat.expression]')
  expect(chatPreviewText('[emoji]1[/emoji]\n[emoji]2[/emoji]')).toBe(
    '[chat.expression]\n[chat.expression]',
  )
  expect(chatPreviewText('看 [image]a|b[/image][link]t=x[/link]')).toBe(
    '看 [chat.picture][chat.hyperlink]',
  )
  expect(chatPreviewText('[/emoji][emoji]')).toBe('[/emoji][emoji]')
})
