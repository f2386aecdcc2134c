import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { serverList } from '@/core/servers'
import { login, signOut, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { startSampleServer, type SampleServer } from '../../sample-server/server.ts'
import { FormulaEngine } from './engine'
import { loadCurrencyRates, lookupExchangeRate } from './exchange-rates'
import { TestBlock } from './test-bill'

let server: SampleServer

beforeAll(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  server = await startSampleServer()
  serverList.addServerConnection('sample', '127.0.0.1', server.port, true)
  await login('demo123', 'demo')
  await startSignedInSession()
  answer('common/change-rate', [
    { currencyid: 2, changecurrencyid: 1, exchangerate: 7 },
    { currencyid: 2, changecurrencyid: 1, exchangerate: '7.1648' },
    { currencyid: 5, changecurrencyid: 1, exchangerate: null },
  ])
})
afterAll(() => server.close())

function answer(path: string, result: unknown) {
  server.disturb(path, { body: JSON.stringify({ err_code: 0, err_msg: '', result }) })
}

const requestsTo = (path: string) => server.requests.filter((request) => request.path === path)

it('fetches the exchange rates once for each sign-in, and takes the latest', async () => {
  expect(lookupExchangeRate('2', '1')).toBe(1)
  await Promise.all([loadCurrencyRates(), loadCurrencyRates()])
  await loadCurrencyRates()
  expect(requestsTo('common/change-rate')).toHaveLength(1)
  expect(['2', '5', '7'].map((id) => lookupExchangeRate(id, '1'))).toEqual([7.1648, 0, 1])
})

it("follows a bill's currency with the server's formulas and dictionaries", async () => {
  const currencies = server.store.dictionaries.find(({ name }) => name === 'DictCurrency')
  if (!currencies) throw new Error('no currencies')
  currencies.savesKeys = true
  currencies.rows = () => [
    { code: '1', name: '人民币', sign: '¥' },
    { code: '2', name: '美元', sign: '$' },
  ]
  await dictionaryCache.loadDictionary('DictCurrency')

  const field = (name: string) => `{frmSale.Head}.[${name}]`
  const currency = field('currency')
  const formulas = {
    rmb: `${field('money')} * ${currency}`,
    sign: `GetDictValue(${currency}, ${currency}, 'sign')`,
    signs: "GetMultiDictValue('DictCurrency', '2;1', 'SIGN', '/')",
    chosen: `IIF(${field('money')} > 100, '美元', '人民币')`,
  }
  answer('formula/get', [
    ...Object.entries(formulas).map(([field_name, expression]) => ({
      ...{ id: 1, module_id: 1700, kind_id: 170001, form_name: 'frmSale', table_name: 'Head' },
      ...{
        field_name,
        expression: field_name === 'signs' ? `${expression} + ${field('note')}` : expression,
      },
    })),
    {
      form_name: 'frmSale',
      table_name: '',
      field_name: 'note',
      expression: `'n' + ${field('money')}`,
    },
    {
      form_name: 'frmSale',
      table_name: 'Head',
      field_name: 'checked',
      expression: field('money'),
      save_verify: true,
    },
    { form_name: 'frmSale', table_name: 'Elsewhere', field_name: 'x', expression: field('money') },
  ])

  const choice = { sys_type: 'varchar', data_type: 8, dict_name: 'DictCurrency' }
  const main = new TestBlock('{frmSale.Head}', {
    ...{ currency: choice, chosen: choice, money: 'decimal 2', rmb: 'decimal 2' },
    ...{ sign: 'varchar', signs: 'varchar', note: 'varchar', checked: 'varchar' },
  })
  const record = main.addRow({ money: 10, currency: '1' })
  main.currentRow = record
  const engine = new FormulaEngine(main, 170001, 1700)
  await engine.loadFormulas()
  expect(requestsTo('formula/get').at(-1)?.body).toEqual({ module_id: 1700, kind_id: 170001 })

  const dollar = dictionaryCache.getCachedDictionary('DictCurrency')?.items[1]
  if (dollar) record.findFormField('currency')?.applyDictionarySelection([dollar])
  record.findFormField('money')?.enterText('1000')
  const value = (name: string) => record.findFormField(name)?.value
  expect([value('rmb'), value('sign'), value('chosen')]).toEqual([7164.8, '$', '2'])
  expect([value('note'), value('signs'), value('checked')]).toEqual([
    'n1000.0',
    '¥/$n1000.0',
    undefined,
  ])
})

it('forgets the exchange rates with the sign-out', async () => {
  await signOut()
  expect(lookupExchangeRate('2', '1')).toBe(1)
})
