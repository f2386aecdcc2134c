/*
 * Checks that the sample data holds together: references lead to existing records, a Chinese text
 * has a single English one, and codes do not repeat. It reads the data modules directly and needs
 * no server.
 */
import { expect, test } from 'vitest'
import { departments } from './company.ts'
import { countries } from './countries.ts'
import { currencies } from './currencies.ts'
import { customers } from './customers.ts'
import { languagePack } from './language-pack.ts'
import { markets } from './markets.ts'
import { ports } from './ports.ts'
import { products } from './products.ts'
import { users } from './users.ts'

const codes = (records: { code: string }[]) => records.map(({ code }) => code)

test('the records name only what exists', () => {
  // `arrayContaining` asks only that the expected values occur among the received ones; order,
  // repeats and extra entries do not matter.
  expect(codes(countries)).toEqual(expect.arrayContaining(markets.map(({ country }) => country)))
  // The first two letters of a port's code are its country.
  expect(codes(countries)).toEqual(expect.arrayContaining(codes(ports).map((c) => c.slice(0, 2))))
  expect(codes(currencies)).toEqual(expect.arrayContaining(markets.map((m) => m.currency)))
  expect(codes(ports)).toEqual(expect.arrayContaining(markets.map(({ port }) => port)))
  expect(codes(users)).toEqual(expect.arrayContaining(users.flatMap(({ managed }) => managed)))
  // 1 is the company itself, to which a user may belong directly.
  const places = [1, ...departments.map(({ id }) => id)]
  expect(places).toEqual(expect.arrayContaining(users.map(({ departmentId }) => departmentId)))
})

test('what the server says in Chinese has one English text each', () => {
  // The map keeps the last English text of a repeated Chinese one; earlier entries that differ
  // from it are then listed by the failure.
  const english = new Map(languagePack.map(({ zh, en }) => [zh, en]))
  expect(languagePack.filter(({ zh, en }) => english.get(zh) !== en)).toEqual([])
})

test('there are 20,000 customers and 300 products, each with its own code', () => {
  expect(new Set(codes(customers())).size).toBe(20_000)
  expect(new Set(codes(products)).size).toBe(300)
  // A repeated bar code makes the set smaller than the number of specifications.
  expect(new Set(products.flatMap(({ specs }) => specs.map(({ barCode }) => barCode))).size).toBe(
    products.flatMap(({ specs }) => specs).length,
  )
})
