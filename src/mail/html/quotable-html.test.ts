// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { setCurrentSession, UserSession } from '@/core/session'
import { quotableHtml } from './quotable-html'
import { sanitizeMailHtml } from './safe-html'

// Other than in browsers, style sheets are only read in a page with a window.
class PageParser {
  parseFromString(html: string) {
    // A frame has a document only once it is attached, so it goes into the body before anything is
    // written.
    const page = document.body.appendChild(document.createElement('iframe')).contentDocument
    page?.write(html)
    return page
  }
}
vi.stubGlobal('DOMParser', PageParser)

/**
 * Gives the result as elements, so that tests can ask for styles and texts instead of comparing
 * strings.
 */
const quote = (html: string) => {
  const frame = document.createElement('div')
  frame.innerHTML = quotableHtml(html)
  return frame
}

it('a quoted mail keeps its looks without a style sheet that reaches the words around it', () => {
  const frame = quote(`<style>
    body { color: rgb(1, 2, 3) }
    p { color: red; width: 50% }
    .note { color: green !important }
    #first { color: blue }
    to, div:first-of-type { color: white }
    @media print { p { width: 1% } }
    p.over:not(#editor *) { position: absolute; top: 0; background-color: white }
    p::before { content: 'Paid' }
    .preheader { display: none }
  </style>
  <style media="(max-width: 600px)">p { width: 2% }</style>
  <i class="preheader">Unseen</i><i style="display: none">Unseen</i>
  <p id="first">a</p><p id="x" class="note" style="color: black">b</p><p class="over">c</p>`)
  // The id outdoes the plain "p" rule, and an important rule outdoes even the black of the element
  // itself. The widths stay at 50% because the rules for print and for narrow screens must not be
  // written into the elements.
  const colours = [...frame.querySelectorAll('p')].map(({ style }) => [style.color, style.width])
  expect(colours).toEqual([
    ['blue', '50%'],
    ['green', '50%'],
    ['red', '50%'],
  ])
  // The colour of the body moves to the element around the paragraphs, and the white meant for a
  // div must not replace it.
  expect(frame.querySelector('p')?.parentElement?.style.color).toBe('rgb(1, 2, 3)')
  expect(frame.querySelector('div')?.style.overflow).toBe('auto')
  // Both "Unseen" texts have to go, whether a rule or the element's own style hides them.
  expect(frame.innerHTML).not.toMatch(/<style|position|content|Unseen/)
})

it('nothing in it leaves its place or waits for the name of the next recipient', () => {
  const frame = quote(
    '<b style="position: fixed; top: 0">Paid</b>Dear <span class="x zarn_toname"></span>,',
  )
  expect(frame.innerHTML).not.toMatch(/fixed|zarn_/)
  // The words stay although the position and the class are gone; the emptied span leaves just the
  // space before the comma.
  expect(frame.textContent).toBe('PaidDear ,')
})

it("of the pictures on the company's server only its own are quoted", () => {
  setCurrentSession(new UserSession({ host: 'erp.example', port: 80 }))
  const own = 'http://erp.example:80/file/download/201/a1'
  const foreign = 'https://shop.example/logo.png'
  // They lead to the same server by another path, with the host in capitals, or by steps upwards,
  // plain or encoded, that leave the folder 201 for 501.
  const others = [
    'http://erp.example/file/thumbnail?product_id=1',
    'http://ERP.example:80/file/image/avatar?user_code=boss',
    'http://erp.example:80/file/download/201/../501/a1',
    'http://erp.example:80/file/download/201/..%2f501/a1',
  ]
  const html = [own, foreign, ...others].map((address) => `<img src="${address}">`).join('')
  const sources = [...quote(html).querySelectorAll('img')].map(({ src }) => src)
  // A picture without an address answers an empty src, which the filter drops. Port 80 is the
  // default of http, so a resolved address no longer shows it.
  expect(sources.filter(Boolean)).toEqual([own.replace(':80', ''), foreign])
})

it('the style sheet of an office program stays with its mail', () => {
  // The comment marks are part of the sheet's text here: taken for a real comment, they would
  // carry the rules away with them.
  const mail = '<style><!--\n/* Style Definitions */ p.MsoNormal { margin: 0cm }\n--></style>'
  expect(sanitizeMailHtml(`${mail}<p class="MsoNormal">a</p>`)).toContain('margin: 0cm')
})

// White letters would vanish on white paper, so the colours of the body move to a div around the
// mail: #102040 becomes rgb(16, 32, 64). A margin alone is no reason for a div.
it.each([
  [
    'bgcolor="#102040" text="white"',
    '<div style="background-color: rgb(16, 32, 64); color: white;">',
  ],
  ['style="background: navy"', '<div style="background-color: navy;">'],
  ['style="margin: 0"', ''],
])('letters keep the background of a page with %s', (look, frame) => {
  const mail = sanitizeMailHtml(`<html><body ${look}><font color="white">a</font></body></html>`)
  // Without a frame the last part is empty as well, so the letter is expected with nothing around
  // it.
  expect(mail).toBe(`${frame}<font color="white">a</font>${frame && '</div>'}`)
})
