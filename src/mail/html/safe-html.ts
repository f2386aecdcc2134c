import DOMPurify from 'dompurify'
import { currentSession } from '@/core/session'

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

/** The body of a mail without anything that runs or asks for input. */
export function sanitizeMailHtml(html: string): string {
  return DOMPurify.sanitize(html, { FORBID_TAGS: FORBIDDEN, FORCE_BODY: true })
}

/**
 * A page for the body of a mail. Whatever the body still holds, nothing runs in it, and it loads nothing but pictures of
 * the company's server.
 */
export function mailPage({ style, body }: { style: string; body: string }) {
  const server = currentSession().resolveServerUrl('/')
  const policy = `default-src 'none'; style-src 'unsafe-inline'; img-src data: blob: ${server}`
  return `<!DOCTYPE html><html><head><meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="viewport" content="width=device-width, initial-scale=1.0"><style>${style}</style></head><body>${body}</body></html>`
}
