import { isJsonMap, isTrue, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { once } from '@/core/once'
import { readFields } from '@/core/record-fields'
import { findRefusal } from '@/core/requests'
import type { UserSession } from '@/core/session'
import { asQuestion, translateKey } from '@/core/translations'
import { pickDictionaryItems } from '@/dict/picker'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorToast, showFailure } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { openSelectionSheet } from '@/ui/sheets'
import { emptyLine, HtmlEditor, withLineBelow } from '../../editor/html-editor'
import { sanitizeMailHtml } from '../../html/safe-html'
import type { MailAddress } from '../../mime/addresses'
import { htmlToPlainText } from '../../record/mail-body'
import type { ComposeType } from '../../send/save-mail'
import { nameRecipients } from '../recipients/recipients'
import {
  fillProductPlaceholders,
  fillTemplatePlaceholders,
  holdsCursor,
  recipientFields,
  recipientPlace,
} from './placeholders'

const itemFields = {
  id: 'integer',
  name: 'text',
  guid: 'text',
  new_default: 'flag',
  reply_default: 'flag',
  transit_default: 'flag',
} as const

/** A template or a signature. */
type MailTemplateItem = ReturnType<typeof readItem>

const readItem = (row: JsonMap) => readFields(row, itemFields)

/** What the user is told of a list that he chooses from. */
const templateTexts = {
  title: 'mail.insert_template',
  waiting: 'mail.getting_template_list',
  failed: 'mail.failed_to_get_template',
  none: 'mail.template_not_set',
}
const productTexts = {
  title: 'mail.insert_product',
  waiting: 'mail.getting_product_template_list',
  failed: 'mail.failed_to_get_product',
  none: 'mail.template_not_set',
}
const signatureTexts = {
  title: 'mail.sign',
  waiting: 'mail.fetching_list_of_signatures',
  failed: 'mail.failed_to_get_signature',
  none: 'mail.personal_signature_not_set',
}

/** The flag of the templates that a new mail of a kind begins with. */
const defaultFlags = {
  ctNew: 'new_default',
  ctReply: 'reply_default',
  ctTransit: 'transit_default',
  ctEdit: undefined,
} as const

const signBegin = '<span id="zarn_sign_begin"></span>'
const signEnd = '<span id="zarn_sign_end"></span>'
const signMarks = /<span id="zarn_sign_(begin|end)"><\/span>/g

interface ComposeSource {
  customerId?: number | null
  contactId?: number | null
  productTemplateId?: number | null
  productSpecId?: number | null
  /** What the mail begins with: a text, the quoted mail, or the stored body. */
  body?: string
}

/** The body of a mail with what the company has prepared for it: templates, signatures, products. */
export class MailComposeEditor extends Model {
  readonly html = new HtmlEditor()
  customer: JsonMap = {}
  contact: JsonMap = {}

  constructor(
    private readonly session: UserSession,
    private readonly composeType: ComposeType,
    /** The page's own list: what the user adds later counts too. */
    private readonly recipients: readonly MailAddress[],
  ) {
    super()
  }

  private readonly loadMailTemplates = once(() => this.loadItems('mail/get-templates'))
  private readonly loadMailSignatures = once(() => this.loadItems('mail/get-signatures'))
  private readonly loadProductMailTemplates = once(() =>
    this.session.loadDataList('mail/get-product-templates'),
  )

  /** Fills the editor with what such a mail begins with. */
  async prepareComposeEditor({ body = '', ...source }: ComposeSource) {
    const [product, template, signature] = await Promise.all([
      this.loadMergedProductTemplate(source.productTemplateId, source.productSpecId),
      this.loadDefault('mail/get-template', this.loadMailTemplates),
      this.loadDefault('mail/get-signature', this.loadMailSignatures),
      this.loadComposeCustomerContact(source),
    ])
    // A stored mail has got all that before.
    if (this.composeType === 'ctEdit') {
      return this.html.setEditorContent(hasFirstLine(body) ? body : emptyLine + body)
    }
    nameRecipients(this.recipients, textOf(this.contact.name), textOf(this.contact.email))
    const isAnswer = this.composeType === 'ctReply' || this.composeType === 'ctTransit'
    const start = isAnswer ? '' : body
    const text = this.begin(template, start) + (product ?? '')
    const signed = signature === undefined ? '' : signBegin + this.fill(signature) + signEnd
    const beginning = !signed
      ? text
      : emptyLine + (template === undefined ? signed + text : text + signed)
    // The quoted mail keeps its signature, whatever comes in place of the writer's own.
    const quoted = isAnswer ? emptyLine + body.replace(signMarks, '') : ''
    this.html.setEditorContent(emptyLine + beginning + quoted)
  }

  /** Lets the user choose a template. */
  async showTemplatePicker() {
    const template = await this.pickHtml(
      templateTexts,
      this.loadMailTemplates,
      'mail/get-template',
      'new_default',
    )
    if (template !== undefined) await this.insert(this.fill(template))
  }

  /** Asks first: it takes the quoted mail, too. */
  async clear() {
    const question = asQuestion(translateKey('mail.clear_email_content'))
    const isMeant = async () => (await showConfirmDialog(question, { showCancel: true })) === 'yes'
    if (!this.isWritten || (await isMeant())) this.html.replaceContent(emptyLine)
  }

  private get isWritten() {
    const html = this.html.getEditorInnerHtml()
    return /<img/i.test(html) || !!htmlToPlainText(html)
  }

  /** Puts it in place of what is there, or where the cursor stands. */
  private async insert(html: string) {
    const answer = this.isWritten
      ? await showConfirmDialog(translateKey('mail.replace_or_insert'), {
          yesText: translateKey('mail.replace_text'),
          noText: translateKey('mail.insert_at_cursor'),
          showCancel: true,
        })
      : 'yes'
    if (answer === 'yes') this.html.replaceContent(emptyLine + html)
    if (answer === 'no') this.html.runEditorCommand('insertHTML', sanitizeMailHtml(html))
  }

  /** Greets the first recipient where a template has been waiting for one. */
  greetRecipient(recipient: MailAddress | undefined, earlier: MailAddress | undefined) {
    for (const [field, read] of Object.entries(recipientFields)) {
      const [text = '', before = ''] = [recipient, earlier].map((entry) => entry && read(entry))
      this.html.fillPlaces(recipientPlace(field), text, before)
    }
  }

  /** Lets the user choose a signature, which replaces the one before. */
  async showSignaturePicker() {
    const signature = await this.pickHtml(
      signatureTexts,
      this.loadMailSignatures,
      'mail/get-signature',
      defaultFlags[this.composeType],
    )
    if (signature !== undefined) this.applySignature(this.fill(signature))
  }

  /** Lets the user choose a product and how it is described. */
  async showProductTemplatePicker() {
    const template = await this.pickProductMailTemplate()
    if (!template) return
    const title = translateKey('common.select_product')
    const product = (await pickDictionaryItems('dictinputproduct', { title }))?.[0]
    const specId = Number(product?.extra?.productspecid)
    const html = await waitForResult(() => this.loadMergedProductTemplate(template, specId))
    if (html !== undefined) await this.insert(html)
  }

  /** Lets the user choose how a product is described; answers the template's id. */
  async pickProductMailTemplate() {
    const chosen = await pickFrom(productTexts, this.loadProductMailTemplates, {
      name: ({ template_name }) => textOf(template_name),
      isDefault: ({ is_default }) => isTrue(is_default),
    })
    return chosen && Number(chosen.id)
  }

  applySignature(signature: string) {
    const signed = signBegin + signature + signEnd
    const body = this.html.getEditorInnerHtml()
    const start = body.indexOf(signBegin)
    const end = body.indexOf(signEnd, start)
    if (start < 0 || end < 0) return this.html.replaceContent(emptyLine + signed + body)
    this.html.replaceContent(body.slice(0, start) + signed + body.slice(end + signEnd.length))
  }

  /** A template has a place for what the writer brings, or it comes below. */
  private begin(template: string | undefined, start: string) {
    if (template === undefined) return start
    return this.fill(template, start) + (holdsCursor.test(template) ? '' : start)
  }

  private fill(html: string, cursor?: string) {
    const { recipients, customer, contact, session: user } = this
    return fillTemplatePlaceholders(html, { recipients, customer, contact, user }, cursor)
  }

  async loadComposeCustomerContact({ customerId, contactId }: ComposeSource) {
    if (!isId(customerId) || !isId(contactId)) return
    const data = { customer_id: customerId, contact_id: contactId }
    // Their places in a template stay empty.
    const answer = await this.session
      .loadData('mail/get-customer-contact', { data })
      .catch(debugLog)
    if (isJsonMap(answer?.customer)) this.customer = answer.customer
    if (isJsonMap(answer?.contact)) this.contact = answer.contact
  }

  private async loadMergedProductTemplate(templateId?: number | null, specId?: number | null) {
    if (!isId(templateId) || !isId(specId)) return undefined
    try {
      const html = await this.postForText('mail/get-product-template', { id: templateId })
      if (html === undefined) throw new Error(translateKey('mail.failed_to_get_content'))
      const data = { product_spec_id: specId }
      const product = await this.session.loadData('mail/get-product-data', { data })
      if (!product) throw new Error(translateKey('mail.failed_to_get_information'))
      return bodyOf(fillProductPlaceholders(html, product, this.session))
    } catch (error) {
      showFailure(error)
      return undefined
    }
  }

  private async loadItems(path: string) {
    return (await this.session.loadDataList(path)).map(readItem)
  }

  /** Whoever can't have it writes without it. */
  private async loadDefault(path: string, load: () => Promise<MailTemplateItem[] | undefined>) {
    const flag = defaultFlags[this.composeType]
    if (!flag) return undefined
    try {
      const item = (await load())?.find((other) => other[flag])
      return item && (await this.loadHtml(path, item))
    } catch (error) {
      showFailure(error)
      return undefined
    }
  }

  /** Templates are whole pages, signatures what stands there. */
  private async loadHtml(path: string, { id, guid }: MailTemplateItem) {
    const html = await this.postForText(path, { id, guid })
    return html === undefined || path === 'mail/get-signature' ? html : bodyOf(html)
  }

  /** These answers are the text itself, without an envelope; only a refusal may come in one. */
  private async postForText(path: string, data: JsonMap) {
    const response = await this.session.postRequest(path, { data })
    const refused = await findRefusal(new Blob([response.body]))
    if (refused) throw refused
    return (response.status === 200 && response.text()) || undefined
  }

  /** While it comes nobody writes, for it may replace what he has written. `flag`: of those that are marked. */
  private async pickHtml(
    texts: ListTexts,
    load: () => Promise<MailTemplateItem[] | undefined>,
    path: string,
    flag: (typeof defaultFlags)[ComposeType],
  ) {
    const item = await pickFrom(texts, load, {
      name: ({ name }) => name ?? '',
      isDefault: (other) => Boolean(flag && other[flag]),
    })
    return item && waitForResult(() => this.loadHtml(path, item))
  }
}

type ListTexts = typeof templateTexts

async function pickFrom<Item>(
  { title, waiting, failed, none }: ListTexts,
  load: () => Promise<readonly Item[] | undefined>,
  { name, isDefault }: { name: (item: Item) => string; isDefault: (item: Item) => boolean },
) {
  const items = await waitForResult(load, {
    waiting: translateKey(waiting),
    failed: translateKey(failed),
  })
  if (!items?.length) {
    if (items) showErrorToast(translateKey(none))
    return undefined
  }
  const options = items.map((item, index) => ({ key: `${index}`, text: name(item) }))
  const marked = items.flatMap((item, index) => (isDefault(item) ? [index] : []))
  const chosen = await openSelectionSheet(options, {
    title: translateKey(title),
    initialKeys: marked.join(';'),
  })
  return chosen && items[Number(chosen.key)]
}

function isId(id: number | null | undefined): id is number {
  return (id ?? 0) > 0
}

/** Nobody could write above a table, a picture or a quotation. */
function hasFirstLine(html: string) {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const sheet of body.querySelectorAll('style')) sheet.remove()
  const first = body.querySelector('blockquote, br, img, table')
  if (first?.matches('br')) return true
  const before = new Range()
  before.selectNodeContents(body)
  if (first) before.setEndBefore(first)
  return /[^ \t\r\n]/.test(before.toString())
}

function bodyOf(html: string) {
  return withLineBelow(new DOMParser().parseFromString(html, 'text/html').body.innerHTML)
}
