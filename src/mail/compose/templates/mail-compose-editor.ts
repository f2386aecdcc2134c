import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { pickDictionaryItems } from '@/dict/picker'
import { showErrorToast } from '@/ui/overlay'
import { openSelectionSheet } from '@/ui/sheets'
import { HtmlEditor } from '../../editor/html-editor'
import { readFields } from '@/core/record-fields'
import type { MailAddress } from '../../mime/addresses'
import { once } from '../../once'
import type { ComposeType } from '../../send/save-mail'
import { fillProductPlaceholders, fillTemplatePlaceholders } from './placeholders'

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

/** The flag of the templates that a new mail of a kind begins with. */
const defaultFlags = {
  ctNew: 'new_default',
  ctReply: 'reply_default',
  ctTransit: 'transit_default',
  ctEdit: undefined,
} as const

const signBegin = '<span id="zarn_sign_begin"></span>'
const signEnd = '<span id="zarn_sign_end"></span>'
const emptyLine = '<div>&nbsp;</div>'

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

  readonly loadMailTemplates = once(() => this.loadItems('mail/get-templates'))
  readonly loadMailSignatures = once(() => this.loadItems('mail/get-signatures'))
  readonly loadProductMailTemplates = once(() =>
    this.session.loadDataList('mail/get-product-templates'),
  )

  /** Fills the editor with what such a mail begins with. */
  async prepareComposeEditor({ body = '', ...source }: ComposeSource) {
    await this.loadComposeCustomerContact(source)
    // A stored mail has got all that before.
    if (this.composeType === 'ctEdit') return this.html.setEditorContent(body)
    const product = await this.loadMergedProductTemplate(
      source.productTemplateId,
      source.productSpecId,
    )
    const template = await this.loadDefault('mail/get-template', this.loadMailTemplates)
    const signature = await this.loadDefault('mail/get-signature', this.loadMailSignatures)
    const isAnswer = this.composeType === 'ctReply' || this.composeType === 'ctTransit'
    const start = isAnswer ? '' : body
    const text = (template === undefined ? start : this.fill(template, start)) + (product ?? '')
    const signed = signature === undefined ? '' : signBegin + this.fill(signature) + signEnd
    const beginning = !signed
      ? text
      : emptyLine + (template === undefined ? signed + text : text + signed)
    this.html.setEditorContent(emptyLine + beginning + (isAnswer ? emptyLine + body : ''))
  }

  /** Lets the user choose a template, which replaces the text. */
  async showTemplatePicker() {
    const item = await this.pickItem('mail.insert_template', await this.loadMailTemplates())
    const template = item && (await this.loadHtml('mail/get-template', item))
    if (template !== undefined) this.html.setEditorContent(emptyLine + this.fill(template))
  }

  /** Lets the user choose a signature, which replaces the one before. */
  async showSignaturePicker() {
    const item = await this.pickItem('mail.sign', await this.loadMailSignatures())
    const signature = item && (await this.loadHtml('mail/get-signature', item))
    if (signature !== undefined) this.applySignature(this.fill(signature))
  }

  /** Lets the user choose a product and how it is described; that replaces the text. */
  async showProductTemplatePicker() {
    const template = await this.pickProductMailTemplate()
    if (!template) return
    const title = translateKey('common.select_product')
    const product = (await pickDictionaryItems('dictinputproduct', { title }))?.[0]
    const specId = Number(product?.extra?.productspecid)
    const html = await this.loadMergedProductTemplate(template, specId)
    if (html !== undefined) this.html.setEditorContent(html)
  }

  /** Lets the user choose how a product is described; answers the template's id. */
  async pickProductMailTemplate() {
    const rows = ((await this.loadProductMailTemplates()) ?? []).filter(isJsonMap)
    const options = rows.map((row) => ({ key: `${row.id}`, text: textOf(row.template_name) }))
    const initial = rows.find(({ is_default }) => is_default === true)
    const chosen = await pickFrom('mail.insert_product', options, textOf(initial?.id))
    return chosen && Number(chosen.key)
  }

  applySignature(signature: string) {
    const signed = signBegin + signature + signEnd
    const body = this.html.getEditorInnerHtml()
    const start = body.indexOf(signBegin)
    const end = body.indexOf(signEnd, start)
    if (start < 0 || end < 0) return this.html.setEditorContent(emptyLine + signed + body)
    this.html.setEditorContent(body.slice(0, start) + signed + body.slice(end + signEnd.length))
  }

  private fill(html: string, cursor?: string) {
    const { recipients, customer, contact, session: user } = this
    return fillTemplatePlaceholders(html, { recipients, customer, contact, user }, cursor)
  }

  private async loadComposeCustomerContact({ customerId, contactId }: ComposeSource) {
    if (!isId(customerId) || !isId(contactId)) return
    const data = { customer_id: customerId, contact_id: contactId }
    // Their places in a template stay empty.
    const answer = await this.session
      .getPostData('mail/get-customer-contact', { data })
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
      const product = await this.session.getPostData('mail/get-product-data', { data })
      if (!product) throw new Error(translateKey('mail.failed_to_get_information'))
      return bodyOf(fillProductPlaceholders(html, product, this.session))
    } catch (error) {
      showErrorToast(error instanceof Error ? error.message : `${error}`)
      return undefined
    }
  }

  private async loadItems(path: string) {
    return (await this.session.loadDataList(path)).filter(isJsonMap).map(readItem)
  }

  private async loadDefault(path: string, load: () => Promise<MailTemplateItem[] | undefined>) {
    const flag = defaultFlags[this.composeType]
    const item = flag && (await load())?.find((other) => other[flag])
    return item && this.loadHtml(path, item)
  }

  private async loadHtml(path: string, { id, guid }: MailTemplateItem) {
    const html = await this.postForText(path, { id, guid })
    return html === undefined ? undefined : bodyOf(html)
  }

  /** These answers are the text itself, without an envelope. */
  private async postForText(path: string, data: JsonMap) {
    const response = await this.session.postRequest(path, { data })
    return response.status === 200 && response.body.length ? response.text() : undefined
  }

  private async pickItem(title: string, items: readonly MailTemplateItem[] = []) {
    const flag = defaultFlags[this.composeType]
    const options = items.map(({ name }, index) => ({ key: `${index}`, text: name ?? '' }))
    const initial = items.findIndex((item) => flag && item[flag])
    const chosen = await pickFrom(title, options, initial < 0 ? '' : `${initial}`)
    return chosen && items[Number(chosen.key)]
  }
}

async function pickFrom(
  title: string,
  options: { key: string; text: string }[],
  initialKeys?: string,
) {
  if (options.length)
    return openSelectionSheet(options, { title: translateKey(title), initialKeys })
  showErrorToast(translateKey('mail.template_not_set'))
  return undefined
}

function isId(id: number | null | undefined): id is number {
  return (id ?? 0) > 0
}

function bodyOf(html: string) {
  return new DOMParser().parseFromString(html, 'text/html').body.innerHTML
}
