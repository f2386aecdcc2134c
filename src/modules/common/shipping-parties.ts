import { watch } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { onceFor } from '@/core/once'
import { translateKey } from '@/core/translations'
import { pickDictionaryItems } from '@/dict/picker'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showRefusalOrThrow } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import type { Bill } from '@/bills/model/bill'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldRule } from '@/bills/model/field-rule'
import type { FieldSetup } from '@/bills/model/field-setups'
import { askAgainBeforeSave, findEntry, prepareEntries } from './dictionary-entries'

interface Customer {
  /** He himself, and the companies that belong to him. */
  companies: readonly JsonMap[]
  applicant: JsonMap
}

const nobody: JsonMap = {}
const inLines = (...texts: unknown[]) => texts.map(textOf).join('\n').trim()
const addressOf = ({ address, telno }: JsonMap) => inLines(address, telno)
const partyBlock = (party: JsonMap) => inLines(party.custname, party.address, party.telno)
const findCompany = (companies: readonly JsonMap[], id: string) =>
  companies.find((company) => textOf(company.id) === id)

/** Those whom a bill has been for since it was opened. */
const knownCustomers = new WeakMap<Bill, Map<string, Promise<Customer>>>()

const customerIdOf = ({ head }: Bill) => textOf(head?.data.custid)

function loadCustomer(bill: Bill, id = customerIdOf(bill)) {
  const known = knownCustomers.get(bill) ?? new Map<string, Promise<Customer>>()
  knownCustomers.set(bill, known)
  return onceFor(known, id, async () => {
    const bill_id = Number.parseInt(id, 10) || 0
    const data = { bill_id }
    const companies = bill_id ? await bill.session.loadDataList('customer/child', { data }) : []
    return { companies, applicant: findCompany(companies, id) ?? nobody }
  })
}

const consigneeTexts = (applicant: JsonMap) => {
  const bank = textOf(applicant.openbank)
  return {
    1: 'TO ORDER',
    2: 'TO ORDER OF SHIPPER',
    3: `TO ORDER OF ${bank}`,
    4: `TO ORDER OF ${partyBlock(applicant)}`,
    5: `TO ${bank}`,
    6: `TO ${partyBlock(applicant)}`,
  }
}

const notifyPartyTexts = (applicant: JsonMap, documents: JsonMap) => {
  const bank = textOf(applicant.openbank)
  return {
    1: bank,
    2: `${bank}\nAND\n${partyBlock(applicant)}`,
    3: partyBlock(applicant),
    4: `${partyBlock(applicant)}\nAND\n${bank}`,
    5: textOf(documents.tidanheadpeople),
    7: textOf(documents.tidannotifier),
  }
}

const certificatePartyTexts = (applicant: JsonMap, documents: JsonMap) => ({
  1: partyBlock(applicant),
  2: textOf(documents.tidanheadpeople),
})

interface WrittenParty {
  /** Where one chooses what is written out, by its number; the others leave the text to the user. */
  kind: string
  target: string
  textsFor: (applicant: JsonMap, documents: JsonMap) => Record<string, string>
}

/** The later ones can take the text of the first. */
const writtenParties: readonly WrittenParty[] = [
  { kind: 'tidanheadpeoplekind', target: 'tidanheadpeople', textsFor: consigneeTexts },
  { kind: 'tidannotifierkind', target: 'tidannotifier', textsFor: notifyPartyTexts },
  {
    kind: 'productaddrcertmankind',
    target: 'productaddrcertman',
    textsFor: certificatePartyTexts,
  },
]

/** Whatever the form says of it: a few lines are written in their place. */
const plainText: FieldSetup = { definition: { fieldType: 'ftString', dataType: 'dtString' } }

const writeOut = ({ kind, textsFor }: WrittenParty, applicant: JsonMap, documents: JsonMap) =>
  textsFor(applicant, documents)[textOf(documents[kind])] ?? ''

/** A choice that follows into a text, which the user can also write himself. */
interface WrittenChoice {
  text: string
  run: NonNullable<FieldRule['run']>
}

const choosePartyText = (party: WrittenParty): WrittenChoice => ({
  text: party.target,
  async run(_change, { row, bill, fill }) {
    const { applicant } = await loadCustomer(bill)
    fill({ [party.target]: writeOut(party, applicant, row.data) })
  },
})

/** The sender is a company of our own or a customer: each choice takes the place of the other one. */
const chooseSender = (
  keyField: string,
  others: readonly string[],
  loadText: (key: string, bill: Bill) => Promise<string>,
): WrittenChoice => ({
  text: 'senderhead',
  async run({ field, item }, { row, bill, fill, isImported }) {
    const key = item?.key ?? textOf(row.data[keyField] ?? field.value)
    const isChosen = Number(key) > 0
    if (isImported && !isChosen) return
    fill(Object.fromEntries(others.map((name) => [name, undefined])))
    fill({ senderhead: isChosen ? await loadText(key, bill) : '' })
  },
})

async function loadCompanyText(key: string) {
  const { companyename, eaddress } = (await findEntry('DictCompanyEx', 'companyid', key)) ?? nobody
  return inLines(companyename, eaddress)
}

const chooseFinalCustomer: WrittenChoice = {
  text: 'finalcustaddr',
  async run({ field }, { bill, fill, isImported }) {
    const { companies } = await loadCustomer(bill)
    const company = findCompany(companies, textOf(field.value))
    if (company || !isImported) fill({ finalcustaddr: addressOf(company ?? nobody) })
  },
}

/** By the fields in which one chooses. */
const writtenChoices: Readonly<Record<string, WrittenChoice>> = {
  finalcustid: chooseFinalCustomer,
  ...Object.fromEntries(writtenParties.map((party) => [party.kind, choosePartyText(party)])),
  senderheadkind: chooseSender(
    'senderheadkind',
    ['custheadkind', '_custheadkind', 'custheadkindname'],
    loadCompanyText,
  ),
  custheadkind: chooseSender('_custheadkind', ['senderheadkind'], async (key, bill) =>
    partyBlock((await loadCustomer(bill, key)).applicant),
  ),
}

const writtenTexts = Object.fromEntries(
  Object.entries(writtenChoices).map(([name, { text }]) => [name, text]),
)

const toRule = ({ text, run }: WrittenChoice): FieldRule => ({
  async run(change, context) {
    const { fill } = context
    try {
      await run(change, context)
    } catch (error) {
      // Without an answer the documents would name the former one.
      fill({ [text]: '' })
      throw error
    }
  },
})

/** The customer whose companies a card offers, if not the one that it was loaded with. */
const followedCustomers = new WeakMap<RecordRowModel, string>()

/** What names the former customer, or a company of his group, goes with him. What was typed by hand stays. */
const changeCustomer: FieldRule = {
  async run({ field }, { row, bill, fill, signal }) {
    const id = textOf(field.value)
    const formerId = followedCustomers.get(row) ?? textOf(field.loadedValue)
    if (id === formerId) return
    const [customer, former] = await Promise.all(
      [id, formerId].map((key) => loadCustomer(bill, key)),
    )
    if (!customer || !former || signal.aborted) return
    followedCustomers.set(row, id)
    offerFinalCustomers(row, customer)
    const isWrittenOut = (party: WrittenParty) =>
      textOf(row.data[party.target]) === writeOut(party, former.applicant, row.data)
    for (const party of writtenParties.filter(isWrittenOut)) {
      fill({ [party.target]: writeOut(party, customer.applicant, row.data) })
    }
    if (textOf(row.data.factgeterhead) === partyBlock(former.applicant)) {
      fill({ factgeterhead: partyBlock(customer.applicant) })
    }
    if (findCompany(customer.companies, textOf(row.data.finalcustid))) return
    const address = textOf(row.data.finalcustaddr).trim()
    const isTyped = address && !former.companies.some((company) => addressOf(company) === address)
    fill({ finalcustid: undefined })
    if (!isTyped) fill({ finalcustaddr: addressOf(customer.applicant) })
  },
}

function offerFinalCustomers(row: RecordRowModel, { companies }: Customer) {
  const options = companies.map(({ id, custname }) => ({ key: textOf(id), text: textOf(custname) }))
  row.findFormField('finalcustid')?.offer(options)
}

/** Any customer can stand there, and any text. */
function offerFactGetters(row: RecordRowModel, bill: Bill) {
  const field = row.findFormField('factgeterhead')
  if (!field) return
  field.sideAction = {
    title: translateKey('public.select'),
    run: async () => {
      const [chosen] = (await pickDictionaryItems('DictCustFast', { title: field.label })) ?? []
      // A save right after the choice would go without him.
      const customer = chosen && (await waitForResult(() => loadCustomer(bill, chosen.key)))
      if (customer) field.setFormFieldValue(partyBlock(customer.applicant))
    },
  }
}

/** Whom the shipping documents name: what is chosen is written out. They are for the customer of the bill. */
export const shippingPartyRules: EditRules = {
  fields: Object.fromEntries(writtenParties.map(({ target }) => [target, plainText])),
  async prepare(row, { bill }) {
    prepareEntries('DictCompanyEx')
    // Who may not ask for him can still type what the documents say.
    const customer = await loadCustomer(bill).catch(showRefusalOrThrow)
    const id = customerIdOf(bill)
    if (id && textOf(row.data.custid) !== id) row.findFormField('custid')?.setFieldValue(id)
    offerFactGetters(row, bill)
    if (!customer) return
    offerFinalCustomers(row, customer)
    const finalAddress = row.findFormField('finalcustaddr')
    // That of a copy may be empty on purpose.
    if (bill.id <= 0 && !row.isCopy && !finalAddress?.value) {
      finalAddress?.setFieldValue(addressOf(customer.applicant))
    }
  },
  follow(row, { bill }) {
    const brought = row.findFormField('custid')
    // In the older version of the bill the documents have followed him already, unless his data have not come.
    if (brought?.assigned && !brought.isIncomplete) {
      followedCustomers.set(row, textOf(brought.value))
    }
    const follow = (id: string) => {
      if (textOf(row.data.custid) !== id) row.findFormField('custid')?.setFormFieldValue(id)
    }
    // A save right after the choice waits for what follows from it.
    watch(() => customerIdOf(bill), follow, { flush: 'sync' })
    askAgainBeforeSave(row, { custid: '', ...writtenTexts })
  },
  rules: {
    custid: changeCustomer,
    ...Object.fromEntries(
      Object.entries(writtenChoices).map(([name, choice]) => [name, toRule(choice)]),
    ),
  },
}
