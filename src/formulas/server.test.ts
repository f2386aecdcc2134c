/*
 * Runs formulas end to end: the sample server supplies definitions, formulas, dictionaries and
 * exchange rates, the tests enter values into rows, and the fields are read back at once. A test
 * stages replies before the engine or a cache asks for them, sets the current row, awaits
 * loadFormulas and only then types. The server, the session, the cached dictionaries and the rates
 * are shared by the tests, so what one leaves behind can reach the next. Some therefore sign in
 * anew, read a dictionary again or set the clock back.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { currentSession, login, signOut, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { FormulaEngine } from './engine'
import { loadCurrencyRates, lookupExchangeRate } from './exchange-rates'
import { decimals, defineFormulas, fieldsOfType, TestBlock } from '../../tests/unit/formula-bill.ts'

/**
 * Awaited at the top level, so the server answers before beforeAll signs in. Its list of requests
 * is shared by the whole file.
 */
const server = await connectSampleServer()

beforeAll(async () => {
  await signIn()
})

async function signIn() {
  await startSignedInSession(await login('demo123', 'demo'))
}

/**
 * Wraps the result as a success, which is err_code 0. A refusal has another code and a message, as
 * the test of missing rates stages by hand.
 */
function answer(path: string, result: unknown) {
  server.disturb(path, { body: JSON.stringify({ err_code: 0, err_msg: '', result }) })
}

const answerFormulas = (formulas: Record<string, string>) =>
  answer('formula/get', defineFormulas(formulas))

/**
 * Requests of earlier tests count as well, so callers take the last one or compare with a number
 * noted before.
 */
const requestsTo = (path: string) => server.requests.filter((request) => request.path === path)

/**
 * A name without a field gives undefined, just as an empty field does, so an expected undefined
 * does not prove that the field exists.
 */
const valuesOf = (row: RecordRowModel, ...names: string[]) =>
  names.map((name) => row.findFormField(name)?.value)

/**
 * Enters the texts one by one in the order they are written, so formulas can run in between with
 * only some of the values present.
 */
function type(row: RecordRowModel, values: Record<string, string>) {
  for (const [name, text] of Object.entries(values)) row.findFormField(name)?.enterText(text)
}

/** Chooses a currency by its code. */
function chooseCurrency(row: RecordRowModel, field: string, code: string) {
  // Reads only the cache. Unless DictCurrency has been loaded before, nothing matches and an empty
  // selection is applied.
  const items = dictionaryCache().getCachedDictionary('DictCurrency')?.items ?? []
  // The code is the entry's value, while the field ends up with the key: USD becomes '2'.
  const chosen = items.filter(({ value }) => value === code)
  row.findFormField(field)?.applyDictionarySelection(chosen)
}

it('calculates a sales contract from what the server tells', async () => {
  const forms = [
    { form_id: 170012, name: 'main', style: 1 },
    { form_id: 170022, name: 'product', style: 1 },
  ]
  // Has to finish first, because getCachedTableFields below asks for nothing by itself.
  await formDefinitions().preloadFormDefinitions(forms, 'sale/field-list')
  const [head, goods] = forms.map(({ form_id }, index) => {
    const definitions = formDefinitions().getCachedTableFields(form_id) ?? []
    const fields = definitions.map((definition) => [definition.field_name, definition])
    return new TestBlock(index ? 'g' : 'h', Object.fromEntries(fields))
  })
  if (!head || !goods) throw new Error('no forms')
  head.childBlocks = [goods]
  const contract = head.addRow()
  // Set before the formulas load: for the head of a bill the cursor takes the current row as its
  // only one.
  head.currentRowModel = contract
  await new FormulaEngine(head, 170001, 1700).loadFormulas()
  // The engine was given the kind first and the module second; the request has to name each
  // correctly.
  expect(requestsTo('formula/get').at(-1)?.body).toEqual({ module_id: 1700, kind_id: 170001 })

  const rows = [goods.addRow(), goods.addRow()] as const
  for (const row of rows) await row.applyDefaultValues()
  chooseCurrency(contract, 'moneykindid', 'USD')
  // 250 × 1.115 gives 278.75, and 250 / 24 = 10.4 fits the 11 pieces when taken up to a whole
  // number. The second row gets price and quantity in the opposite order and no packagenum, hence
  // 0 pieces. Its 0.7 × 3 is slightly below 2.1 in binary arithmetic, so the exact 2.1 needs
  // rounding. Both amounts add up to the contract's 280.85.
  type(rows[0], { goodsnum: '250', price: '1.115', packagenum: '24' })
  type(rows[1], { price: '0.7', goodsnum: '3' })
  expect(valuesOf(rows[0], 'amount', 'piecenum')).toEqual([278.75, 11])
  expect(valuesOf(rows[1], 'amount', 'piecenum')).toEqual([2.1, 0])
  expect(valuesOf(contract, 'contractmoney', 'exchangerate')).toEqual([280.85, 7.1648])
})

it('looks into dictionaries, and understands currencies', async () => {
  // Joins ordinary formulas with three special kinds: one without a table name, one marked
  // save_verify, and one for a block that this bill does not have.
  answer('formula/get', [
    ...defineFormulas({
      'h.rmb': 'h.money * h.currency',
      'h.rate': "GetDictValue(h.currency, h.currency, 'RATE')",
      'h.product': "GetDictValue(h.currency, h.currency, 'RATE') * h.money",
      'h.named': "GetDictValue('DictCurrency', h.currency, 'RATE')",
      'h.rates': "GetMultiDictValue('DictCurrency', '2;1', 'rate', '/') + h.note",
      'h.chosen': "IIF(h.money > 100, 'USD', 'CNY')",
      // Only the server can search among all customers.
      'h.terms': "GetDictValue('DictCustFast', h.money, 'terms')",
      'h.credit': "SUM(g.part * GetDictValue('DictCustFast', h.money, 'credit'))",
    }),
    // A field of the head may come without its table.
    ...defineFormulas({ 'h.note': "'n' + h.money" }).map((row) => ({ ...row, table_name: '' })),
    ...defineFormulas({ 'h.checked': 'h.money' }).map((row) => ({ ...row, save_verify: true })),
    ...defineFormulas({ 'p.elsewhere': 'h.money' }),
  ])
  const choice = { sys_type: 'varchar', data_type: 8, dict_name: 'DictCurrency' }
  const main = new TestBlock('h', {
    ...fieldsOfType('decimal 2', ['money', 'rmb', 'product', 'credit']),
    ...fieldsOfType('varchar', ['rate', 'named', 'rates', 'note', 'checked', 'terms']),
    currency: choice,
    chosen: choice,
  })
  const goods = new TestBlock('g', decimals('part'))
  goods.addRow({ part: 1 })
  main.childBlocks = [goods]
  // The terms and the credit are filled beforehand, so that the test can tell a formula that
  // leaves its field alone from one that empties it.
  const record = main.addRow({ money: 10, currency: '1', terms: 'T/T', credit: 500 })
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()

  chooseCurrency(record, 'currency', 'USD')
  type(record, { money: '1000' })
  // In a product the currency counts as its rate: 1000 × 7.1648 = 7164.8. The varchar fields get
  // the rate as text, and the caption 'USD' turns into the key '2'.
  expect(valuesOf(record, 'rmb', 'product', 'rate', 'named', 'chosen')).toEqual([
    7164.8,
    7164.8,
    '7.1648',
    '7.1648',
    '2',
  ])
  // The keys were given as '2;1', yet the rate 1 comes before 7.1648. The formula marked
  // save_verify fills nothing, and the two lookups in DictCustFast leave their old values.
  expect(valuesOf(record, 'note', 'rates', 'checked', 'terms', 'credit')).toEqual([
    'n1000.0',
    '1/7.1648n1000.0',
    undefined,
    'T/T',
    500,
  ])
  // With the key '1' the rate is 1, so 1000 stays 1000. Typing the code afterwards has to work
  // like choosing the entry.
  record.findFormField('currency')?.setFormFieldValue('1')
  expect(valuesOf(record, 'rmb')).toEqual([1000])
  type(record, { currency: 'USD' })
  expect(valuesOf(record, 'rmb')).toEqual([7164.8])
})

it('keeps a choice while the entries of its dictionary are not here', async () => {
  // 'A' could only become a key through the dictionary's entries, whereas emptying the field needs
  // none of them.
  answerFormulas({ 'h.storage': "IIF(h.money > 100, 'A', '')" })
  answer('dictionary/get', {})
  await dictionaryCache().loadDictionary('DictStorage')
  // Ends the staged empty reply; otherwise readAnew at the end would fetch a dictionary without
  // entries again.
  server.disturb('dictionary/get')
  const main = new TestBlock('h', {
    money: 'decimal 2',
    storage: { sys_type: 'int', dict_name: 'DictStorage' },
  })
  const record = main.addRow({ storage: 1 })
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()
  type(record, { money: '1000' })
  // The result cannot be matched to an entry, so the old choice stays. Once the money is 1, the
  // formula gives no choice and the field becomes empty.
  expect(valuesOf(record, 'storage')).toEqual(['1'])
  type(record, { money: '1' })
  expect(valuesOf(record, 'storage')).toEqual([undefined])
  // The cache outlives this test, and later ones need the real entries of DictStorage.
  await dictionaryCache().readAnew()
})

// Where 0 is no entry, nothing chosen equals 0 and gives 'none'. DictExecStatus has an entry for
// 0, so its caption is read instead, even when nothing is chosen. A number without an entry, such
// as 99 or -1, is read as itself.
it.each([
  ['DictStorage', undefined, 'none'],
  ['DictStorage', 0, 'none'],
  ['DictStorage', 1, expect.stringMatching(/仓/)],
  ['DictStorage', 99, '99'],
  ['DictStorage', -1, '-1'],
  ['DictExecStatus', undefined, '未执行'],
  ['DictExecStatus', 0, '未执行'],
])('reads in %s the number %s of a choice as %s', async (dict_name, chosen, expected) => {
  answerFormulas({ 'h.found': "IIF(h.choice = 0, 'none', h.choice)" })
  await dictionaryCache().loadDictionary(dict_name)
  const main = new TestBlock('h', { found: 'varchar', choice: { sys_type: 'int', dict_name } })
  const record = main.addRow({ choice: chosen })
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()
  record.findFormField('choice')?.setFormFieldValue(chosen)
  expect(valuesOf(record, 'found')).toEqual([expected])
})

// The last column is both what is chosen and what must arrive in each field that the formulas
// fill.
it.each([
  ['one of two entries that are called the same', { dict_name: 'DictStorage' }, '87'],
  ['several of them', { dict_name: 'DictStorage', control_type: 5 }, '2;87'],
  ['a comma within a caption', { dict_name: 'DictStorage', control_type: 5 }, '88'],
  ['a whole number', { sys_type: 'int', dict_name: 'DictStorage' }, '87'],
  ['an entry that is gone', { sys_type: 'int', dict_name: 'DictStorage' }, '99'],
  ['no choice', { sys_type: 'int', dict_name: 'DictStorage' }, undefined],
  ['no choice where 0 is one', { sys_type: 'int', dict_name: 'DictExecStatus' }, undefined],
  ['a flag', { sys_type: 'bit', dict_name: 'DictBoolean' }, '0'],
  ['a currency, whose rate counts otherwise', { dict_name: 'DictCurrency' }, '2'],
  ['a caption', { dict_name: 'DictHSCode' }, '6109100000'],
  ['a record that the server finds', { sys_type: 'int', dict_name: 'DictCustFast' }, '12'],
  ['no such record', { sys_type: 'int', dict_name: 'DictCustFast' }, undefined],
  ['what has no entries here', { sys_type: 'int', dict_name: 'DictBankAcco' }, '3'],
])('passes on %s as it is', async (_, definition, chosen) => {
  // Covers the ways a choice can travel: back into its own field, to another one of the head, from
  // the head into the goods, and from one picked goods row to the head.
  answerFormulas({
    'h.kept': 'IIF(h.money < 0, NULL, h.kept)',
    'h.copy': 'IIF(h.money < 0, NULL, h.kept)',
    'g.copy': 'h.kept',
    'h.first': 'GETONE(g.n > 1, g.own, 0)',
  })
  const { dict_name } = definition
  const dictionary = await dictionaryCache().loadDictionary(dict_name)
  // Leaves this dictionary loaded but without entries, so '3' has to pass without any caption.
  if (dict_name === 'DictBankAcco') dictionary?.setItems([])
  if (dict_name === 'DictStorage') {
    // Entry 87 gets the caption of entry 1, so a choice passed on by its caption could come back
    // as '1'. The caption of 88 contains a comma, which must not split it into two choices.
    const value = dictionary?.getDictionaryValueByKey('1') ?? ''
    dictionary?.addItem({ key: '87', value, filter: '' })
    dictionary?.addItem({ key: '88', value: '宁波, 北仑', filter: '' })
  }
  // The definition comes last, so its sys_type replaces varchar where it has one.
  const choice = { sys_type: 'varchar', ...definition }
  const main = new TestBlock('h', {
    ...decimals('money'),
    kept: choice,
    copy: choice,
    first: choice,
  })
  const goods = new TestBlock('g', { ...decimals('n'), own: choice, copy: choice })
  main.childBlocks = [goods]
  // The targets start with '1', so a formula that did not run would show, also where the expected
  // result is an empty field.
  const record = main.addRow({ kept: chosen, copy: '1', first: '1' })
  const rows = [goods.addRow({ own: '1', copy: '1' }), goods.addRow({ own: chosen })] as const
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()
  type(record, { money: '50' })
  record.findFormField('kept')?.setFormFieldValue(chosen)
  // Only this row now has n above 1, so GETONE has to take its own choice and not the '1' of the
  // first row.
  type(rows[1], { n: '2' })
  expect(valuesOf(record, 'kept', 'copy', 'first')).toEqual([chosen, chosen, chosen])
  expect(rows.flatMap((row) => valuesOf(row, 'copy'))).toEqual([chosen, chosen])
  // Passing on a choice without an entry must not bring up a message either.
  expect(overlay.content).toBeUndefined()
})

it('looks up the chosen one of two entries that are called the same', async () => {
  // The formula of h.storage writes the field's own choice back, which must not swap it for the
  // entry with the same caption.
  answerFormulas({
    'h.place': "GetDictValue(h.storage, h.storage, 'place')",
    'h.duty': "IIF(GetDictValue(h.storage, h.storage, 'bonded') = 1, 0, h.money)",
    'h.storage': "IIF(h.money < 0, '', h.storage)",
  })
  const main = new TestBlock('h', {
    ...decimals('money', 'duty'),
    place: 'varchar',
    storage: { sys_type: 'int', dict_name: 'DictStorage' },
  })
  const record = main.addRow()
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()
  const storages = await dictionaryCache().loadDictionary('DictStorage')
  const value = storages?.getDictionaryValueByKey('1') ?? ''
  // Added after the formulas have loaded, so lookups have to see the dictionary as it is now. The
  // flag true has to equal 1 in the formula, which makes the duty 0 and not 50.
  storages?.addItem({ key: '77', value, filter: '', extra: { place: '宁波', bonded: true } })
  type(record, { money: '50' })
  record.findFormField('storage')?.setFormFieldValue(77)
  expect(valuesOf(record, 'place', 'duty')).toEqual(['宁波', 0])
  // Makes h.storage calculate again; 77 must survive although entry 1 has the same caption.
  type(record, { money: '60' })
  expect(valuesOf(record, 'storage', 'place')).toEqual(['77', '宁波'])
})

it('looks up what a field holds, whichever other entries have such a key or caption', async () => {
  answerFormulas({
    'h.days': "GetDictValue(h.terms, h.terms, 'days')",
    'h.places': "GetMultiDictValue(h.storages, h.storages, 'place', '/')",
  })
  const main = new TestBlock('h', {
    ...fieldsOfType('varchar', ['days', 'places']),
    terms: { sys_type: 'varchar', dict_name: 'DictPayMode' },
    storages: { sys_type: 'varchar', dict_name: 'DictStorage' },
  })
  const record = main.addRow()
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()
  const terms = await dictionaryCache().loadDictionary('DictPayMode')
  // The expected 45 days belong to this entry, which is found through its caption '2' and not
  // through its key.
  terms?.addItem({ key: '98', value: '2', filter: '', extra: { days: '45' } })
  const storages = await dictionaryCache().loadDictionary('DictStorage')
  const value = storages?.getDictionaryValueByKey('1') ?? ''
  storages?.addItem({ key: '78', value, filter: '', extra: { place: '温州' } })
  record.findFormField('terms')?.setFormFieldValue('2')
  // Only 78 contributes a place: the result is 温州 alone, with no separator for entry 2.
  record.findFormField('storages')?.setFormFieldValue('78;2')
  expect(valuesOf(record, 'days', 'places')).toEqual(['45', '温州'])
})

it('gives a field its choice by caption or key, and leaves what has no dictionary to look into', async () => {
  // A result may name its entry by caption, by key or as true and false. The note has no
  // dictionary, so the formula for the duty cannot be worked out.
  answerFormulas({
    'h.kept': 'IIF(h.money < 0, 0, h.kept)',
    'h.copy': 'h.chosen',
    'h.named': "IIF(h.money > 0, '否', '是')",
    'h.open': "IIF(h.money > 0, 'true', 'false')",
    'h.unset': "IIF(h.money > 0, '', '1')",
    'h.accepted': "IIF(h.money > 0, 'USD,CNY', '')",
    'h.duty': "h.money * GetDictValue(h.note, h.note, 'rate')",
    'h.seller': "IIF(h.money > 0, LoginOpCode(), '')",
  })
  const flag = { sys_type: 'bit', dict_name: 'DictBoolean' }
  const main = new TestBlock('h', {
    ...decimals('money', 'duty'),
    note: 'varchar',
    kept: flag,
    chosen: flag,
    copy: flag,
    named: flag,
    open: flag,
    unset: flag,
    accepted: { sys_type: 'varchar', dict_name: 'DictCurrency', control_type: 5 },
    seller: { sys_type: 'varchar', dict_name: 'DictUser' },
  })
  const record = main.addRow({ kept: '1', duty: 7, note: 'x' })
  main.currentRowModel = record
  await new FormulaEngine(main, 170001, 1700).loadFormulas()
  type(record, { money: '50' })
  record.findFormField('chosen')?.setFormFieldValue('1')
  // The caption 否 becomes '0', a real choice, while the cleared flag is undefined.
  expect(valuesOf(record, 'kept', 'copy', 'named', 'open', 'unset')).toEqual([
    '1',
    '1',
    '0',
    '1',
    undefined,
  ])
  // The duty keeps its 7, and 'USD,CNY' is split at the comma into the keys '2;1'.
  expect(valuesOf(record, 'duty', 'seller', 'accepted')).toEqual([7, 'demo', '2;1'])
})

it('fetches the exchange rates anew for a page that opens later, and takes the latest', async () => {
  await signIn()
  await Promise.all([loadCurrencyRates(), loadCurrencyRates()])
  // Noted after the first loads, to show below that a further call soon afterwards sends no
  // request.
  const asked = requestsTo('common/change-rate').length
  // The opposite direction of 7.1648: 1 / 7.1648 is 0.139571 to six decimals.
  expect(lookupExchangeRate('1', '2')).toBe(0.139571)
  // The pair 2 to 1 comes twice, and the later row wins, even with its rate as text. The null for
  // currency 5 counts as no rate.
  answer('common/change-rate', [
    { currencyid: 2, changecurrencyid: 1, exchangerate: 7 },
    { currencyid: 2, changecurrencyid: 1, exchangerate: '7.2' },
    { currencyid: 5, changecurrencyid: 1, exchangerate: null },
  ])
  await loadCurrencyRates()
  expect(requestsTo('common/change-rate')).toHaveLength(asked)
  // Without fake timers this moves only the date, so requests still run normally. Two minutes are
  // enough for the rates to be fetched again.
  vi.setSystemTime(Date.now() + 120_000)
  await loadCurrencyRates()
  const rates = ['2', '1', '', '-1'].map((id) => lookupExchangeRate(id, '1'))
  expect(rates).toEqual([7.2, 1, 1, 1])
  // A missing rate throws instead of counting as 1, which would give a plausible but wrong amount.
  expect(() => lookupExchangeRate('5', '1')).toThrow('public.exchange_rate_missing')
  // Those of the morning are better than none.
  vi.setSystemTime(Date.now() + 120_000)
  server.disturb('common/change-rate', { status: 500 })
  await loadCurrencyRates()
  expect(lookupExchangeRate('2', '1')).toBe(7.2)
  // A successful reply without a list must not wipe out the known rates either.
  answer('common/change-rate', null)
  await loadCurrencyRates()
  expect(lookupExchangeRate('2', '1')).toBe(7.2)
  // Gives the real clock back, or the following tests would run minutes ahead.
  vi.useRealTimers()
})

it('finds new exchange rates in the dictionary, too, and asks for this only then', async () => {
  await signIn()
  const currencies = await dictionaryCache().loadDictionary('DictCurrency', { withRows: true })
  await loadCurrencyRates()
  // Looks the entry up at each call, so it shows a rate that was replaced meanwhile.
  const rateOf = (key: string) => currencies?.findEntry(key)?.extra?.rate
  const asked = requestsTo('dictionary/get-full').length
  // Staged early on purpose: if the dictionary were asked for too soon, 7.5 would show up in the
  // first expectation.
  answer('dictionary/get-full', { data: [{ id: 2, name: 'USD', rate: 7.5 }] })
  vi.setSystemTime(Date.now() + 120_000)
  await loadCurrencyRates()
  expect([rateOf('2'), requestsTo('dictionary/get-full').length]).toEqual([7.1648, asked])
  // Now the rate itself differs, and that has to cause exactly one further request for the
  // dictionary.
  answer('common/change-rate', [{ currencyid: 2, changecurrencyid: 1, exchangerate: 7.5 }])
  vi.setSystemTime(Date.now() + 120_000)
  await loadCurrencyRates()
  // Tidies up before the last expectation, so that its failure leaves neither staged replies nor a
  // moved clock behind.
  for (const path of ['dictionary/get-full', 'common/change-rate']) server.disturb(path)
  vi.useRealTimers()
  expect([rateOf('2'), requestsTo('dictionary/get-full').length]).toEqual([7.5, asked + 1])
})

it('leaves empty what lacks its exchange rate, says so, and fills it before a save if it has come', async () => {
  // The rates that earlier tests fetched must be gone, or the refusal staged below would go
  // unnoticed.
  await signOut(currentSession())
  await signIn()
  server.disturb('common/change-rate', {
    body: JSON.stringify({ err_code: 3, err_msg: '没有权限', result: null }),
  })
  answerFormulas({
    'h.rmb': 'h.money * h.currency',
    'h.half': 'h.money / 2',
    'h.all': 'SUM(g.amount * g.currency)',
  })
  const currency = { sys_type: 'varchar', data_type: 8, dict_name: 'DictCurrency' }
  const main = new TestBlock('h', { ...decimals('money', 'rmb', 'half', 'all'), currency })
  const goods = new TestBlock('g', { ...decimals('amount'), currency })
  main.childBlocks = [goods]
  // The old 71.65 belongs to a money of 10. It has to disappear when the new amount cannot be
  // calculated.
  const record = main.addRow({ money: 10, rmb: 71.65, currency: '2' })
  const rows = [goods.addRow({ currency: '1' }), goods.addRow({ currency: '2' })]
  main.currentRowModel = record
  const engine = new FormulaEngine(main, 170001, 1700)
  await engine.loadFormulas()

  type(record, { money: '1000' })
  for (const row of rows) type(row, { amount: '1' })
  // Only what needs a rate is left empty; the half is still 500. One goods row in currency 2 is
  // enough to leave the whole sum empty.
  expect(valuesOf(record, 'rmb', 'half', 'all')).toEqual([undefined, 500, undefined])
  expect(overlay.content?.text).toContain('没有权限')
  // The server still refuses, so finishing calculates nothing new and the field stays empty.
  await engine.finishCalculation()
  expect(valuesOf(record, 'rmb')).toEqual([undefined])

  answer('common/change-rate', [{ currencyid: 2, changecurrencyid: 1, exchangerate: 7 }])
  await engine.finishCalculation()
  // With the rate 7 the head gets 1000 × 7 = 7000 and the sum 1 × 1 + 1 × 7 = 8, without anything
  // being typed again.
  expect(valuesOf(record, 'rmb', 'all')).toEqual([7000, 8])

  // The company has no rate for this one, and the user knows it.
  await dictionaryCache().loadDictionary('DictCurrency')
  chooseCurrency(record, 'currency', 'EUR')
  expect(valuesOf(record, 'rmb')).toEqual([undefined])
  expect(overlay.content?.text).toContain('public.exchange_rate_missing')
  record.findFormField('currency')?.setFormFieldValue('gold')
  expect(valuesOf(record, 'rmb')).toEqual([undefined])
  // What the user enters in place of the missing result has to survive the calculation before a
  // save.
  type(record, { rmb: '7800' })
  await engine.finishCalculation()
  expect(valuesOf(record, 'rmb')).toEqual([7800])
})
