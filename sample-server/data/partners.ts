// Whom the company deals with: the system keeps customers and suppliers in one list.
import { customers } from './customers.ts'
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
    country: 'CN',
    currency: 'CNY',
    tradeTerm: 'EXW',
    contacts: [
      { id: (firstSupplier + id) * 10, name: contact, position: '销售', phone: mobile, email },
    ],
  }),
)

export const supplierPartner = (supplierId: number) => supplierPartners[supplierId - 1]

export const findPartner = (id: number): Partner | undefined =>
  id > firstSupplier ? supplierPartner(id - firstSupplier) : customers(id)[id - 1]
