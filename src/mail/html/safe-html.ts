import DOMPurify from 'dompurify'
import { currentSession } from '@/core/session'
import { theme } from '@/ui/theme'
import { removeEndlessSheets, withoutEndlessTags } from './endless-mails'
import { NIGHT } from './night-colours'

/** What a mail has no use for: it sends the reader's words elsewhere, or leads the page away. */
const FORBIDDEN = [
  'form',
  'input',
  'button',
  'select',
  'textarea',
  'meta',
  'base',
  'link',
  'dialog',
]

/** The signs of a comment in which office programs hide their style sheets from browsers of the last century. */
const styleComment = /(<style\b[^<>]*>\s*)<!--|-->(?=\s*<\/style>)/gi
/** What a mail has for a dark phone would stand on this app's white paper, or be turned into light colours. */
const darkMedia = /(prefers-color-scheme\s*:\s*)dark/gi

/**
 * The body of a mail without anything that runs or asks for input. `finish` changes its elements: once they are written out,
 * a change of the text could turn what an attribute holds into elements.
 */
export function sanitizeMailHtml(html: string, finish?: (page: HTMLElement) => void): string {
  // With them the whole sheet would pass for a trick.
  const plain = html.replace(styleComment, '$1').replace(darkMedia, '$1none')
  const options = { FORBID_TAGS: FORBIDDEN, ADD_ATTR: ['text'], FORCE_BODY: true }
  const page: Element | null = DOMPurify.sanitize(withoutEndlessTags(plain), {
    ...options,
    RETURN_DOM: true,
  })
  if (!(page instanceof HTMLElement)) return ''
  removeEndlessSheets(page)
  finish?.(page)
  return withBackground(page)
}

/** What stands in a page; white letters keep the background that the page has given them. */
function withBackground(page: HTMLElement) {
  // One of the app's own document would load foreign pictures.
  const frame = page.ownerDocument.createElement('div')
  const { style } = frame
  style.backgroundColor = page.style.backgroundColor || page.getAttribute('bgcolor') || ''
  if (!style.backgroundColor) return page.innerHTML
  style.color = page.style.color || page.getAttribute('text') || ''
  frame.append(...page.childNodes)
  return frame.outerHTML
}

interface MailPageOptions {
  /** The element that the mail is put into. */
  id: string
  body?: string
  style?: string
  /** Pictures of other servers, too, which then know when the mail is read. */
  withForeignPictures?: boolean
}

/**
 * A page for the body of a mail. Whatever the body still holds, nothing runs in it, and unless asked for it loads nothing
 * but pictures of the company's server. Its links ask for a new window, which the frame refuses: before anybody listens
 * to clicks, a link would show another page in the mail's place.
 */
export function mailPage({ id, body = '', style = '', withForeignPictures }: MailPageOptions) {
  const pictures = withForeignPictures ? 'http: https:' : currentSession().resolveServerUrl('/')
  const policy = `default-src 'none'; style-src 'unsafe-inline'; img-src data: blob: ${pictures}`
  return `<!DOCTYPE html><html><head><meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="referrer" content="no-referrer"><base target="_blank">
<meta name="viewport" content="width=device-width, initial-scale=1.0"><style>${style}
${paper}</style><style class="${NIGHT}">${theme.brightness === 'dark' ? night : ''}</style></head><body><div id="${id}">${body}</div></body></html>`
}

/** Wide pictures become as narrow as the screen, and tables as far as no word breaks: "500" is no "50" and "0". No mail may cut itself off: it can't know its frame. */
const paper = `
html { color: #1f2329; font: 16px/1.5 system-ui, sans-serif; }
html:root { color-scheme: light !important; position: static !important; overflow: auto hidden !important; }
html:root body { position: static !important; overflow: visible !important; }
body { margin: 0; }
body > div { padding: 8px 16px; overflow-wrap: break-word; }
a { overflow-wrap: anywhere; }
body > div * { max-width: 100%; }
blockquote { margin-right: 0; }
pre { margin: 0; font: inherit; white-space: pre-wrap; }`

/** What a mail doesn't say; the colours that it brings are turned one by one. */
const night = `
html { color: #d6dade; }
:where(a) { color: #8ab4f8; }`
