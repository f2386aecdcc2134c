/*
 * Invents customers with their contacts from nothing but their number. `customers` makes them on
 * demand and keeps them in `made`, while `makeCustomer` seeds a generator with the id, so a
 * customer comes out the same however many are asked for. Market, owner and payment terms are
 * taken from the other data, which ties customers to existing records.
 */
import { markets, personNames } from './markets.ts'
import { Random } from './random.ts'
import { paymentTerms } from './terms.ts'
import { users } from './users.ts'

export interface Customer {
  id: number
  code: string
  name: string
  shortName: string
  kind: (typeof kinds)[number]
  country: string
  city: string
  address: string
  phone: string
  website: string
  currency: string
  port: string
  tradeTerm: string
  paymentTermId: number
  /** The code of the user who looks after the customer. */
  owner: string
  createdAt: string
  contacts: Contact[]
}

export interface Contact {
  /**
   * The customer's id times ten plus the place: customer 123 has 1230, 1231 and so on. That leaves
   * room for ten.
   */
  id: number
  name: string
  position: string
  phone: string
  email: string
}

/**
 * `as const` makes the entries the only values `Customer.kind` allows.
 */
const kinds = ['importer', 'wholesaler', 'retailer', 'chain store', 'online shop'] as const
const beginnings =
  'Al Bel Cor Dan El Fer Gal Hol Is Kar Lor Mar Nor Or Pan Ros Sal Tor Val Win'.split(' ')
const middles = 'a be da ga i la ma ne o ra ri ta ti u vi'.split(' ')
const endings =
  'bert co dale field land lin mark mont ness nia port ra son ston va ville wick'.split(' ')
const trades =
  'Home Kitchen Garden Living Housewares Trading Imports Tools Tableware Outdoor'.split(' ')
const streets = 'Station Harbour Market Mill Industrial Park School Bridge'.split(' ')
const contactPositions = ['Purchasing Manager', 'Buyer', 'Owner', 'Product Manager', 'Accounting']

/**
 * 3 March 2014, 01:00 UTC, as months count from 0. Some 33 customers follow per week, so number 33
 * comes a week later, plus up to nine hours.
 */
const firstDay = Date.UTC(2014, 2, 3, 1)
const week = 7 * 24 * 3_600_000

/**
 * Customer n lies at index n - 1. Callers get a new array but the same customer objects, so a
 * change to one is seen by the others.
 */
const made: Customer[] = []

/** The first so many customers: always the same ones, made when they are first asked for. */
export function customers(count = 20_000): Customer[] {
  while (made.length < count) made.push(makeCustomer(made.length + 1))
  return made.slice(0, count)
}

/** The largest customers, whom the sales manager looks after himself. */
const keyAccounts = 20

function makeCustomer(id: number): Customer {
  // Every draw below moves this generator on, and object fields are worked out from top to bottom.
  // Reordering them changes the data.
  const random = new Random(id)
  const market = random.pickEarly(markets)
  const city = random.pick(market.cities)
  const brand = random.pick(beginnings) + random.pick(middles) + random.pick(endings)
  const shortName = `${brand} ${random.pick(trades)}`
  // The id keeps domains apart when two customers draw the same brand.
  const domain = `${brand.toLowerCase()}${id}.example.com`
  // The first 20 belong to `demo`, the others to somebody in the market's department, which
  // therefore needs at least one user.
  const sellers = users.filter(({ code, departmentId }) =>
    id > keyAccounts ? departmentId === market.departmentId : code === 'demo',
  )
  return {
    id,
    code: `C${`${id}`.padStart(5, '0')}`,
    name: `${shortName} ${random.pick(market.companyForms)}`,
    shortName,
    kind: random.pick(kinds),
    country: market.country,
    city,
    address: `${random.between(1, 240)} ${random.pick(streets)} Road, ${city}`,
    phone: toPhone(market.callingCode, random),
    website: `www.${domain}`,
    currency: market.currency,
    port: market.port,
    tradeTerm: random.pick(['FOB', 'FOB', 'FOB', 'CIF', 'CFR', 'EXW', 'DDP']),
    paymentTermId: random.pick(paymentTerms).id,
    owner: random.pick(sellers).code,
    createdAt: toDateTime(firstDay + id * (week / 33) + random.between(0, 9 * 3600) * 1000),
    contacts: Array.from({ length: random.between(1, 3) }, (_, index) => {
      const { first, last } = personNames[market.names]
      const name = `${random.pick(first)} ${random.pick(last)}`
      return {
        id: id * 10 + index,
        name,
        position: random.pick(contactPositions),
        phone: toPhone(market.callingCode, random),
        email: `${toAscii(name)}@${domain}`,
      }
    }),
  }
}

const toPhone = (callingCode: string, random: Random) =>
  `${callingCode} 555 ${random.between(100_000, 999_999)}`

/**
 * UTC, written like "2014-03-03 01:00:00".
 */
const toDateTime = (time: number) => new Date(time).toISOString().slice(0, 19).replace('T', ' ')

/**
 * NFD splits accents off so that the filter can drop them: "José García" becomes "jose.garcia". A
 * letter that does not split, such as ø, disappears.
 */
const toAscii = (name: string) =>
  name
    .normalize('NFD')
    .replaceAll(/[^A-Za-z ]/g, '')
    .toLowerCase()
    .replace(' ', '.')
