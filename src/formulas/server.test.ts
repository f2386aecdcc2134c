import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { serverList } from '@/core/servers'
import { login, signOut, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { startSampleServer, type SampleServer } from '../../sample-server/server.ts'
import { FormulaEngine } from './engine'
import { loadCurrencyRates, lookupExchangeRate } from './exchange-rates'
import { defineFormulas, fieldsOfType, TestBlock } from './test-bill'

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

  answer('formula/get', [
    ...defineFormulas({
      'h.rmb': 'h.money * h.currency',
      'h.sign': "GetDictValue(h.currency, h.currency, 'sign')",
      'h.signs': "GetMultiDictValue('DictCurrency', '2;1', 'SIGN', '/') + h.note",
      'h.chosen': "IIF(h.money > 100, '美元', '人民币')",
    }),
    // A field of the head may come without its table.
    ...defineFormulas({ 'h.note': "'n' + h.money" }).map((row) => ({ ...row, table_name: '' })),
    ...defineFormulas({ 'h.checked': 'h.money' }).map((row) => ({ ...row, save_verify: true })),
    ...defineFormulas({ 'p.elsewhere': 'h.money' }),
  ])

  const choice = { sys_type: 'varchar', data_type: 8, dict_name: 'DictCurrency' }
  const main = new TestBlock('h', {
    ...fieldsOfType('decimal 2', ['money', 'rmb']),
    ...fieldsOfType('varchar', ['sign', 'signs', 'note', 'checked']),
    currency: choice,
    chosen: choice,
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
  expect(['rmb', 'sign', 'chosen'].map(value)).toEqual([7164.8, '$', '2'])
  expect(['note', 'signs', 'checked'].map(value)).toEqual(['n1000.0', '¥/$n1000.0', undefined])
})

it('forgets the exchange rates with the sign-out', async () => {
  await signOut()
  expect(lookupExchangeRate('2', '1')).toBe(1)
})
