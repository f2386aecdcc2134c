import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import type { DictionaryDefinition } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { pickDictionaryItems } from '@/dict/picker'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '@/bills/model/bill'
import type { EditRules } from '@/bills/rules/edit-rules'
import { showFailure } from '@/ui/overlay'

/** Whom the shipping documents name: what is chosen is written out. */
export const shippingPartyRules: EditRules = {
  async prepare(row, { block }) {
    if (block) await new ShippingParties(row, block).start()
  },
}

const nobody: JsonMap = {}
const addressOf = (party: JsonMap) => `${textOf(party.address)}\n${textOf(party.telno)}`
const partyBlock = (party: JsonMap) => `${textOf(party.custname)}\n${addressOf(party)}`

class ShippingParties {
  /** The customer of the bill, and the companies that belong to him. */
  private children: readonly JsonMap[] = []
  private applicant = nobody
  private companies: DictionaryDefinition | undefined
  /** A rule is writing: what it changes has no consequences of its own. */
  private isWriting = false

  constructor(
    private readonly row: RecordRowModel,
    private readonly block: BillBlock,
  ) {}

  async start() {
    const { row, block } = this
    await Promise.all([this.takeCustomer(), this.loadCompanies()])
    if (this.customerId) row.findFormField('custid')?.setFieldValue(this.customerId)
    this.offerFinalCustomers()
    const finalAddress = row.findFormField('finalcustaddr')
    // A copy has one already.
    if (block.bill.id <= 0 && !finalAddress?.value) {
      finalAddress?.setFieldValue(addressOf(this.applicant))
    }
    this.offerFactGetters()
    row.onFieldChange((change) => this.follow(change))
    block.bill.head?.onFieldChange(({ field }) => {
      if (field.definition.dataKey === 'custid') row.saveAfter(this.changeCustomer())
    })
  }

  /** The documents are for another customer from now on: those of his group go with the former one. */
  private async changeCustomer() {
    const former = addressOf(this.applicant)
    try {
      if (!(await this.takeCustomer())) return
    } catch (error) {
      return showFailure(error)
    }
    const { row, children, customerId, applicant } = this
    this.offerFinalCustomers()
    this.write({ custid: customerId })
    const final = textOf(row.findFormField('finalcustid')?.value)
    const isFormer = final || row.findFormField('finalcustaddr')?.value === former
    if (isFormer && !children.some(({ id }) => textOf(id) === final)) {
      this.write({ finalcustid: '', finalcustaddr: addressOf(applicant) })
    }
  }

  /** Answers whether he still is the customer when all is known of him. */
  private async takeCustomer() {
    const { customerId } = this
    const children = await this.loadChildCustomers(customerId)
    if (customerId !== this.customerId) return false
    this.children = children
    this.applicant = children.find(({ id }) => textOf(id) === customerId) ?? nobody
    return true
  }

  private get customerId() {
    return textOf(this.block.bill.head?.data.custid)
  }

  private follow({ field, item }: FieldChange) {
    const rule = this.rules[field.field_name.toLowerCase()]
    if (!rule || this.isWriting) return
    Promise.resolve(rule(textOf(item?.key ?? field.value))).catch(debugLog)
  }

  private readonly rules: Record<string, (key: string) => unknown> = {
    tidanheadpeoplekind: (key) => this.write({ tidanheadpeople: this.composeConsigneeText(key) }),
    tidannotifierkind: (key) => this.write({ tidannotifier: this.composeNotifyPartyText(key) }),
    productaddrcertmankind: (key) =>
      this.write({ productaddrcertman: this.composeCertificatePartyText(key) }),
    finalcustid: (key) => {
      const customer = this.children.find(({ id }) => textOf(id) === key) ?? nobody
      this.write({ finalcustaddr: addressOf(customer) })
    },
    senderheadkind: (key) => {
      const company = this.companies?.items.find(({ extra }) => textOf(extra?.companyid) === key)
      const { companyename, eaddress } = company?.extra ?? nobody
      const senderhead = company ? `${textOf(companyename)}\n${textOf(eaddress)}` : ''
      this.write({ senderhead, custheadkind: '0', custheadkindname: '0' })
    },
    custheadkind: async (key) => {
      const customer = await this.loadChildCustomerById(key)
      this.write({ senderhead: partyBlock(customer), senderheadkind: '-1' })
    },
  }

  /** By the number of what is chosen; the others leave the text to the user. */
  private composeConsigneeText(kind: string) {
    const { applicant } = this
    const bank = textOf(applicant.openbank)
    const texts: Record<string, string> = {
      1: 'TO ORDER',
      2: 'TO ORDER OF SHIPPER',
      3: `TO ORDER OF ${bank}`,
      4: `TO ORDER OF ${partyBlock(applicant)}`,
      5: `TO ${bank}`,
      6: `TO ${partyBlock(applicant)}`,
    }
    return texts[kind] ?? ''
  }

  private composeNotifyPartyText(kind: string) {
    const { applicant } = this
    const bank = textOf(applicant.openbank)
    const texts: Record<string, string> = {
      1: bank,
      2: `${bank}\nAND\n${partyBlock(applicant)}`,
      3: partyBlock(applicant),
      4: `${partyBlock(applicant)}\nAND\n${bank}`,
      5: this.consignee,
      7: textOf(this.row.data.tidannotifier),
    }
    return texts[kind] ?? ''
  }

  private composeCertificatePartyText(kind: string) {
    const texts: Record<string, string> = { 1: partyBlock(this.applicant), 2: this.consignee }
    return texts[kind] ?? ''
  }

  private get consignee() {
    return textOf(this.row.data.tidanheadpeople)
  }

  private offerFinalCustomers() {
    const field = this.row.findFormField('finalcustid')
    if (!field) return
    field.redefine({ editorType: 'etSelectKey' })
    field.options = this.children.map(({ id, custname }) => ({
      key: textOf(id),
      text: textOf(custname),
    }))
  }

  /** Any customer can stand there, and any text. */
  private offerFactGetters() {
    const field = this.row.findFormField('factgeterhead')
    if (!field) return
    field.sideAction = {
      title: translateKey('public.select'),
      run: async () => {
        const [chosen] = (await pickDictionaryItems('DictCustFast', { title: field.label })) ?? []
        if (!chosen) return
        field.setFormFieldValue(partyBlock(await this.loadChildCustomerById(chosen.key)))
      },
    }
  }

  private async loadCompanies() {
    this.companies = await dictionaryCache().loadDictionary('DictCompanyEx')
    if (this.companies) await dictionaryCache().loadFullDictionary(this.companies)
  }

  private async loadChildCustomers(customerId: string) {
    const bill_id = Number.parseInt(customerId, 10) || 0
    if (!bill_id) return []
    const { session } = this.block.bill
    return session.loadDataList('customer/child', { data: { bill_id } })
  }

  private async loadChildCustomerById(customerId: string) {
    const children = await this.loadChildCustomers(customerId)
    return children.find(({ id }) => textOf(id) === customerId) ?? nobody
  }

  private write(values: Record<string, string>) {
    this.isWriting = true
    for (const [name, value] of Object.entries(values)) {
      this.row.findFormField(name)?.setFormFieldValue(value)
    }
    this.isWriting = false
  }
}
