// Whom the company deals with: the system keeps customers and suppliers in one list.
import { countryKey } from './countries.ts'
import { customers } from './customers.ts'
import { currencyId } from './currencies.ts'
import type { Row } from './forms/form.ts'
import { suppliers, type Supplier } from './suppliers.ts'

/** Whom a bill is made with. */
export interface Partner {
  id: number
  code: string
  name: string
  shortName: string
  country: string
  currency: string
  /** The user who looks after him, if one does. */
  owner?: string
  tradeTerm: string
  paymentTermId: number
  contacts: { id: number; name: string; position: string; phone: string; email: string }[]
}

/** Suppliers are numbered behind all customers. */
const firstSupplier = 30_000

export const supplierPartners = suppliers.map(
  ({ id, code, name, city, contact, mobile, email }: Supplier): Partner => ({
    id: firstSupplier + id,
    code,
    name: name.zh,
    shortName: `${city.zh}${name.zh.slice(3, 5)}`,
    country: countryKey('CN'),
    currency: 'CNY',
    tradeTerm: 'EXW',
    paymentTermId: 4,
    contacts: [
      { id: (firstSupplier + id) * 10, name: contact, position: '销售', phone: mobile, email },
    ],
  }),
)

export const supplierPartner = (supplierId: number) => supplierPartners[supplierId - 1]

export const isSupplier = (id: number) => id > firstSupplier

export const findPartner = (id: number): Partner | undefined =>
  isSupplier(id) ? supplierPartner(id - firstSupplier) : customers(id)[id - 1]

/** Suppliers as the list of customers would have them, and their contacts. */
export const supplierRows = (): Row[] =>
  supplierPartners.map(({ id, code, name, shortName, country, currency, tradeTerm }) => ({
    id,
    custid: id,
    custno: code,
    custname: name,
    shortname: shortName,
    country,
    moneykindid: `${currencyId(currency)}`,
    pricetermid: tradeTerm,
    status: '0',
  }))

export const supplierContactRows = (): Row[] =>
  supplierPartners.flatMap(({ id: customerid, contacts }) =>
    contacts.map(({ id, name, position, phone, email }) => ({
      id,
      linkid: id,
      customerid,
      linkname: name,
      headship: position,
      linktel: phone,
      linkmobile: phone,
      linkemail: email,
    })),
  )
