/*
 * Turns the placeholder buttons of templates into HTML. Both fill functions first resolve picture
 * paths against the user's server, then replace one button after another by looking up its id, in
 * the session, customer and contact or in a product. Values are escaped on the way in, while the
 * cursor's HTML goes in as it is. Recipient fields keep a named span around them, so that the open
 * editor can fill them again.
 */
import { formatDateText, formatTimeText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { secretAddresses } from '../../accounts/secret-addresses'
import type { MailAddress } from '../../mime/addresses'

/** Whose data a template is filled with. */
interface TemplateData {
  recipients: readonly MailAddress[]
  customer: JsonMap
  contact: JsonMap
  user: UserSession
}

/** What templates say of the first recipient. The places that hold it bear these names. */
export const recipientFields: Record<string, (recipient: MailAddress) => string> = {
  toname: ({ name }) => name,
  toaddr: ({ address }) => (secretAddresses().isIn(address) ? '' : address),
}

/**
 * The editor finds the spans by this class: `toname` gives `zarn_toname`. Its style sheet relies
 * on the prefix, too.
 */
export const recipientPlace = (field: string) => `zarn_${field}`

/**
 * Keys must be in lower case, as ids are lowered before the lookup. Values are raw here; the
 * caller escapes them.
 */
const values: Record<string, (data: TemplateData) => unknown> = {
  custname: ({ customer }) => customer.name,
  custshortname: ({ customer }) => customer.short_name,
  custaddr: ({ customer }) => customer.address,
  custfromsrc: ({ customer }) => customer.source,
  custcountry: ({ customer }) => customer.country,
  custtel: ({ customer }) => customer.phone,
  custfax: ({ customer }) => customer.fax,
  linkname: ({ contact }) => contact.name,
  linkposi: ({ contact }) => contact.position,
  linktel: ({ contact }) => contact.phone,
  linkmobile: ({ contact }) => contact.mobile,
  linkfax: ({ contact }) => contact.fax,
  opname: ({ user }) => user.personal_name,
  opename: ({ user }) => user.e_name,
  oporganize: ({ user }) => user.organize_name,
  opposition: ({ user }) => user.position_name,
  ophomeaddr: ({ user }) => user.address,
  optel: ({ user }) => user.phone,
  opmobile: ({ user }) => user.mobile,
  opemail: ({ user }) => user.email,
  opqq: ({ user }) => user.qq,
  opmsn: ({ user }) => user.msn,
  opskype: ({ user }) => user.skype,
  opww: ({ user }) => user.aliww,
  opsummary: ({ user }) => user.summary,
  date: () => formatDateText(new Date()),
  time: () => formatTimeText(new Date()),
}

const placeholder = /<\s*button\s*id=(.*?)>[^]*?<\s*\/\s*button>/gi
/**
 * Has no `g` flag, since `test` would then start from where the last match ended.
 */
export const holdsCursor = /<\s*button\s*id=["']?_xeluncursor\b/i
const productPlaceholder = /<\s*button[^>]*?\sid=(.*?)>([^]*?)<\s*\/\s*button>/gi

/** Replaces what stands for data in a template; `cursor` is HTML that comes where the writer begins. */
export function fillTemplatePlaceholders(html: string, data: TemplateData, cursor = '') {
  return withServerPictures(html, data.user).replace(placeholder, (_, id: string) => {
    // An id `"_xelunCustName"` becomes `_xeluncustname`, then `custname`, which reads
    // `customer.name`.
    const name = unquote(id).toLowerCase()
    if (name === '_xeluncursor') return cursor
    const field = name.replace(/^_xelun/, '')
    const ofRecipient = recipientFields[field]
    if (!ofRecipient) return escapeHtml(textOf(values[field]?.(data)))
    const [recipient] = data.recipients
    // Without a recipient the span stays empty, but it has to be there for a later one.
    const text = recipient ? escapeHtml(ofRecipient(recipient)) : ''
    // Another recipient may take his place.
    return `<span class="${recipientPlace(field)}">${text}</span>`
  })
}

const withServerPictures = (html: string, user: UserSession) =>
  html.replaceAll('src="/file/download/', `src="${user.resolveServerUrl('/file/download/')}`)

/** Puts a product's values into a product template; without any, the template's own words stay. */
export function fillProductPlaceholders(html: string, product: JsonMap, user: UserSession) {
  return withServerPictures(html, user).replace(
    productPlaceholder,
    (_, id: string, words: string) => {
      // `Photo#guid` gives the field `Photo`, read as `photo`, and the type `guid`, which makes a
      // picture of the value.
      const [field = '', type = ''] = unquote(id).split('#')
      if (!field) return ''
      if (!Object.keys(product).length) return words
      const value = textOf(product[field.toLowerCase()])
      if (!value || type.toLowerCase() !== 'guid') return escapeHtml(value)
      // Of several guids the first counts: `a1|b2` gives `a1`.
      const guid = value.split('|')[0]?.trim() ?? ''
      const address = user.resolveServerUrl(`/file/download/501/${encodeURIComponent(guid)}`)
      return `<img src="${address}" alt="No Product Image" />`
    },
  )
}

function unquote(id: string) {
  return id.trim().replace(/^(["'])(.*?)\1.*$/, '$2')
}

/** Data within HTML. */
export function escapeHtml(text: string) {
  // The ampersand comes first, or those of the other entities would be escaped again; line breaks
  // come last, or their tags would be.
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('"', '&quot;')
    .replaceAll('\n', '<br>')
}
