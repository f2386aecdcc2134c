import { call, Refusal, type Area } from '../calls.ts'
import { customers } from '../data/customers.ts'
import { products } from '../data/products.ts'
import { pageFields, pageRows, searchRows } from '../lists.ts'

/** The dictionaries that are too long for the app to hold: it asks for them page by page. */
const longDictionaries: Record<string, () => Record<string, string | number>[]> = {
  dictcustfast: () =>
    customers().map(({ id, code, name, shortName }) => ({ id, code, name, shortname: shortName })),
  dictinputproduct: () =>
    products.map(({ id, code, name, specs }) => ({
      id,
      code,
      specno: specs[0]?.code ?? '',
      name: name.zh,
      ename: name.en,
    })),
}

export default (): Area => ({
  'dictionary/fetch-data': call(
    { dict_name: 'text', filter: 'text?', ...pageFields },
    ({ body }) => {
      const rows = longDictionaries[body.dict_name.toLowerCase()]?.()
      if (!rows) {
        throw new Refusal(404, {
          zh: `没有字典 ${body.dict_name}`,
          en: `There is no dictionary ${body.dict_name}`,
        })
      }
      return pageRows(searchRows(rows, body.filter ?? '', Object.keys(rows[0] ?? {})), body)
    },
  ),
})
