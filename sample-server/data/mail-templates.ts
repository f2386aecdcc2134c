/*
 * Holds the letters, signatures and product layouts that mails are put together from, as HTML with
 * buttons in the places to be filled. `template` builds both letters and signatures, and `page`
 * wraps what must be a whole document.
 */
import { company } from './company.ts'

interface Template {
  id: number
  name: string
  guid: string
  /** What a new mail, an answer or a forwarded mail begins with. */
  new_default: boolean
  reply_default: boolean
  transit_default: boolean
  html: string
}

/** A place that the app fills. */
const field = (name: string) => `<BUTTON id=_Xelun${name}>${name}</BUTTON>`

/**
 * `defaults` is a list of words searched by substring: "new reply" sets two flags, and leaving it
 * out sets none.
 */
const template = (id: number, name: string, html: string, defaults = ''): Template => ({
  id,
  name,
  guid: `mail-template-${id}`,
  new_default: defaults.includes('new'),
  reply_default: defaults.includes('reply'),
  transit_default: defaults.includes('forward'),
  html,
})

const page = (body: string) => `<!DOCTYPE html><html><body>${body}</body></html>`

/**
 * One default for new mails and one for answers; forwarded mails have none. Giving a word to a
 * second template would make two defaults.
 */
export const mailTemplates = [
  template(
    1,
    'English letter',
    page(
      `<p>Dear ${field('TONAME')},</p><p>${field('CURSOR')}</p><p>We look forward to hearing from you.</p>`,
    ),
    'new',
  ),
  template(
    2,
    '报价信',
    page(
      `<p>${field('LinkName')}，您好！</p><p>${field('CURSOR')}</p><p>报价日期：${field('DATE')}，有效期三十天。</p>`,
    ),
  ),
  template(
    3,
    'English answer',
    page(`<p>Dear ${field('TONAME')},</p><p>Thank you for your message.</p>`),
    'reply',
  ),
]

/**
 * Fragments without `page`, since they go into a mail that has a body already. Between them the
 * two cover all three defaults, each once.
 */
export const mailSignatures = [
  template(
    1,
    'English',
    `<p>Best regards<br><b>${field('OpEName')}</b><br>${company.name.en}<br>${field('OpTel')} · ${field('OpEmail')}</p>`,
    'new reply',
  ),
  template(
    2,
    '中文',
    `<p>顺祝商祺！<br><b>${field('OpName')}</b><br>${company.name.zh}<br>${field('OpMobile')}</p>`,
    'forward',
  ),
]

/**
 * The button ids join a name and a type with #, as in price#Float, unlike those made by `field`.
 */
export const productTemplates = [
  {
    id: 1,
    template_name: 'Offer with picture',
    is_default: true,
    html: page(
      '<table><tr><td><BUTTON class=f id=picture#Guid>picture</BUTTON></td><td><b><BUTTON class=f id=name#Text>name</BUTTON></b><br>Item <BUTTON class=f id=code#Text>code</BUTTON><br>USD <BUTTON class=f id=price#Float>price</BUTTON></td></tr></table>',
    ),
  },
]

export const mailGroups = [
  { id: 1, name: '业务部全体', departments: [3, 4, 5, 6] },
  { id: 2, name: '采购与品质', departments: [7, 9] },
]
