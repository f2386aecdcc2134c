/*
 * A FieldRuleRunner is driven here through two records that are made anew for each test, while the
 * signed-in session, the bill and the form definitions are shared. A value that is set, typed or
 * chosen raises a field change, which the helper follow hands to the runner; this then fills other
 * fields, fetches rates or calls the import function of the test. Such a function notes its calls,
 * and may hold back its answer until the test lets it go or fail on purpose. The tests then wait
 * for the record to settle, or for a visible result, before they compare the values.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { RequestError } from '@/core/requests'
import { login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import sale from '@/modules/sale'
import { Bill } from '../model/bill'
import { getOrCreateModuleModel } from '../model/module-model'
import { FieldRuleRunner, findEntriesOf } from './field-rules'
import { ImportWriting, WrittenFields } from './import-writing'
import type { FieldRule, FieldRules, RunImport } from '../model/field-rule'
import { setUpFields } from '../model/field-setups'

const server = await connectSampleServer()
let bill: Bill
let contract: RecordRowModel
let line: RecordRowModel

/**
 * The import for custid comes first. Then the first contact found under the customer's key is put
 * into linker, whose own import 170011 follows, while bring copies the email column of the entry
 * at once.
 */
const headRules: FieldRules = {
  custid: {
    importScheme: 170006,
    firstEntry: { field: 'linker', dictionary: 'DictCustLinkerFast' },
  },
  linker: { importScheme: 170011, bring: { linkemail: 'email' } },
  moneykindid: { rates: { exchangerate: '1', usdrate: '2' } },
}

beforeAll(async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  bill = new Bill(await getOrCreateModuleModel(sale), -1)
  // The sum gives the forms 170012 and 170022. openRecord takes their definitions from the cache
  // without waiting, and would build a record without fields if they had not been loaded here.
  const forms = ['main', 'product'].map((name, index) => ({
    form_id: 170012 + index * 10,
    name,
    style: 1,
  }))
  await formDefinitions().preloadFormDefinitions(forms, 'sale/field-list')
})

beforeEach(() => {
  contract = openRecord(170012)
  line = openRecord(170022)
  // The customer is chosen in custname, but his rule hangs on custid: the link carries the choice
  // over.
  const customer = contract.findFormField('custname')
  if (customer) customer.linkedField = contract.findFormField('custid')
})

function openRecord(formId: number) {
  const row = new RecordRowModel(-1, formId)
  row.rebuildFormFields({ definitions: formDefinitions().getCachedTableFields(formId) ?? [] })
  return row
}

function follow(
  row: RecordRowModel,
  rules: FieldRules,
  runImport: RunImport = async () => {},
  imported?: ImportWriting,
) {
  // Only changes after this call are followed. A test that wants to write as an import does must
  // pass its own ImportWriting, since the runner otherwise makes one that the test cannot reach.
  const importProduct = async () => 0
  const runner = new FieldRuleRunner(row, rules, { bill }, { runImport, importProduct }, imported)
  row.onFieldChange((change) => runner.follow(change))
  return runner
}

const valuesOf = (row: RecordRowModel, ...names: string[]) =>
  names.map((name) => row.findFormField(name)?.value)

async function choose(row: RecordRowModel, field: string, dictionaryName: string, place: number) {
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName)
  const items = dictionary?.usesSystemNumbers
    ? await dictionaryCache().fetchDictionaryPage(dictionary)
    : dictionary?.items
  const item = items?.[place]
  if (!item) throw new Error(`${dictionaryName} has no entry ${place}`)
  row.findFormField(field)?.applyDictionarySelection([item])
  return item
}

it('a customer brings his data and his first contact; who is chosen meanwhile comes next', async () => {
  const imports: unknown[] = []
  let other: Promise<{ key: string }> | undefined
  const runImport: RunImport = async (scheme, key) => {
    imports.push([scheme, key])
    // What an import writes is no choice.
    if (scheme === 170006) contract.findFormField('linker')?.setFormFieldValue('Somebody')
    // The assignment happens once: later calls wait for the same choice, so the imports do not go
    // on choosing customers without end.
    other ??= choose(contract, 'custname', 'DictCustFast', 3)
    await other
  }
  const rules = follow(contract, headRules, runImport)
  const first = await choose(contract, 'custname', 'DictCustFast', 0)
  await vi.waitFor(() => expect(imports).toHaveLength(3))

  const second = await other
  const dictionary = await dictionaryCache().loadDictionary('DictCustLinkerFast')
  if (!dictionary || !second) throw new Error('no contacts')
  const [contact] = await dictionaryCache().fetchDictionaryPage(dictionary, {
    filterValue: second.key,
  })
  // The contact of the first customer is missing here, because his import was aborted before
  // importRecord looked for one.
  expect(imports).toEqual([
    [170006, first.key],
    [170006, second.key],
    [170011, contact?.key],
  ])
  expect(valuesOf(contract, 'linkemail')).toEqual([contact?.extra?.email])

  await vi.waitFor(async () => {
    const chosen = await choose(contract, 'linker', 'DictCustLinkerFast', 1)
    expect(imports.at(-1)).toEqual([170011, chosen.key])
  })
  // Neither step adds a fifth import: an emptied field has no key, and a disposed runner leaves
  // changes alone.
  contract.findFormField('linker')?.clearInput()
  rules.dispose()
  await choose(contract, 'custname', 'DictCustFast', 5)
  expect(imports).toHaveLength(4)
})

it('without a customer there are no contacts, and not those of all', async () => {
  // Only a key above 0 names a record; for others the function returns before it loads the
  // dictionary.
  expect(await findEntriesOf('DictCustLinkerFast', '0')).toEqual([])
})

it('a contact who is chosen before the data of his customer come stays, and brings his own', async () => {
  const imports: unknown[] = []
  let answer = () => {}
  const runImport: RunImport = async (scheme, key) => {
    imports.push([scheme, key])
    if (scheme === 170006) await new Promise<void>((resolve) => (answer = resolve))
    // It names the contact, but lacks the mail address.
    else contract.findFormField('linker')?.setFormFieldValue(contract.data.linker)
  }
  follow(contract, headRules, runImport)
  const customer = await choose(contract, 'custname', 'DictCustFast', 0)
  // While the customer's import runs, importChosen passes over a choice in linker, but noteChange
  // keeps it as the entry of that import. It therefore comes before the first contact, and is
  // imported once the customer's data are there.
  const contact = await choose(contract, 'linker', 'DictCustLinkerFast', 1)
  answer()
  await contract.settle()
  expect(imports).toEqual([
    [170006, customer.key],
    [170011, contact.key],
  ])
  expect(valuesOf(contract, 'linker', 'linkemail')).toEqual([contact.value, contact.extra?.email])
})

it('a contact who is typed before the data of his customer come stays', async () => {
  let answer = () => {}
  const imports: number[] = []
  follow(contract, headRules, async (scheme) => {
    imports.push(scheme)
    if (scheme === 170006) await new Promise<void>((resolve) => (answer = resolve))
  })
  await choose(contract, 'custname', 'DictCustFast', 0)
  // Only his telephone is known, which is nobody's key.
  contract.findFormField('linker')?.enterText('13912345678')
  contract.findFormField('linker')?.finishInput()
  answer()
  await contract.settle()
  expect(valuesOf(contract, 'linker', 'linkemail')).toEqual(['13912345678', undefined])
  // As a number the telephone is above 0 and would pass for a key. keyOf gives an empty one
  // because the field is being typed into, so no contact is imported, yet the noted entry still
  // keeps the first contact out.
  expect(imports).toEqual([170006])
})

it('a rule that has to wait leaves what an import or the user has written meanwhile', async () => {
  let answer = () => {}
  const arrival = new Promise<void>((resolve) => (answer = resolve))
  const imported = new ImportWriting()
  // While this set is there, writes count as those of an import and are noted in it. The rule
  // holds on to the set it began with, so it still respects linker after the property is emptied
  // below.
  imported.fields = new WrittenFields()
  const rules: FieldRules = {
    custcontractno: {
      async run(_change, { fill }) {
        await arrival
        fill({ linker: 'First', linkemail: 'first@example.com', exchangerate: 2 })
        // This replaces the 2 with 3: what a rule writes itself is not noted as written by others.
        fill({ exchangerate: 3 })
      },
    },
  }
  follow(contract, rules, undefined, imported)
  contract.findFormField('custcontractno')?.setFormFieldValue('A-1')
  contract.findFormField('linker')?.setFormFieldValue('Imported')
  imported.fields = undefined
  contract.findFormField('linkemail')?.enterText('typed@example.com')
  answer()
  await contract.settle()
  expect(valuesOf(contract, 'linker', 'linkemail', 'exchangerate')).toEqual([
    'Imported',
    'typed@example.com',
    3,
  ])
})

// Without a turn the data key of each field serves as one, and both rules go on. With a shared
// turn the second aborts the first, even though that one has already returned.
it.each([
  { turn: undefined, ended: [] },
  { turn: 'both', ended: ['linker'] },
])(
  'fields with one rule end the work of each other if they share a turn: $turn',
  async ({ turn, ended }) => {
    const signals = new Map<string, AbortSignal>()
    const rule: FieldRule = {
      ...(turn && { turn }),
      run({ field }, { signal }) {
        signals.set(field.definition.dataKey, signal)
      },
    }
    follow(contract, { linker: rule, linkemail: rule })
    contract.findFormField('linker')?.setFormFieldValue('First')
    contract.findFormField('linkemail')?.setFormFieldValue('first@example.com')
    const names = [...signals].filter(([, signal]) => signal.aborted).map(([name]) => name)
    expect([signals.size, names]).toEqual([2, ended])
  },
)

it('a new customer takes the place of what is still coming for the former one', async () => {
  const signals: (AbortSignal | undefined)[] = []
  follow(contract, headRules, async (_scheme, _key, signal) => {
    signals.push(signal)
    if (signals.length > 1) throw new Error('no connection')
    // The first import never ends, so the test waits for the message of the second instead of
    // settling the record.
    await new Promise(() => {})
  })
  await choose(contract, 'linker', 'DictCustLinkerFast', 0)
  contract.findFormField('linkemail')?.setFormFieldValue('former@example.com')
  await choose(contract, 'custname', 'DictCustFast', 3)
  await vi.waitFor(() => expect(overlay.content?.text).toBe('no connection'))
  // importChosen aborts a running import only on a change in its own field. The contact's import
  // thus ends because linker is emptied, not because custid changes.
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, false])
  expect(valuesOf(contract, 'linker', 'linkemail')).toEqual([undefined, undefined])
})

it.each([
  ['custname', 'DictCustFast'],
  ['linker', 'DictCustLinkerFast'],
])(
  'what has failed to come with %s does so when the same is chosen again',
  async (name, dictionary) => {
    const load = vi.fn(async () => {})
    load.mockRejectedValueOnce(new Error('no connection'))
    follow(contract, { custid: { importScheme: 170006 }, linker: { run: load } }, load)
    // The first choice fails and marks the field as incomplete, so the same entry loads again. By
    // the third time its data have come, and the count stays at 2.
    for (const calls of [1, 2, 2]) {
      await choose(contract, name, dictionary, 0)
      await contract.settle()
      expect(load).toHaveBeenCalledTimes(calls)
    }
  },
)

it('a customer whose data got lost is chosen again before the record can be saved', async () => {
  const load = vi.fn(async () => {})
  // The kind of error matters: holdChoice marks a field as unanswered only for a RequestError that
  // counts as lost, not for a plain Error.
  load.mockRejectedValueOnce(new RequestError('', { cause: new Error('no connection') }))
  follow(contract, { custid: { importScheme: 170006 } }, load)
  const customer = contract.findFormField('custname')
  for (const message of ['common.choose_again', undefined]) {
    await choose(contract, 'custname', 'DictCustFast', 0)
    await contract.settle()
    expect(customer?.message).toBe(message)
  }
})

it('a currency brings its rates, or takes away those of the former one, until a save finds them', async () => {
  const refusal = JSON.stringify({ err_code: 3, err_msg: '没有权限', result: null })
  server.disturb('common/change-rate', { body: refusal })
  follow(contract, headRules)
  contract.findFormField('exchangerate')?.setFormFieldValue(7)
  await choose(contract, 'moneykindid', 'DictCurrency', 1)
  await vi.waitFor(() => expect(overlay.content?.text).toBe('没有权限'))
  const rate = contract.findFormField('exchangerate')
  expect([rate?.value, rate?.message]).toEqual([undefined, '没有权限'])
  await contract.runBeforeSaveHooks()
  expect([rate?.value, rate?.message]).toEqual([undefined, '没有权限'])

  server.disturb('common/change-rate')
  await contract.runBeforeSaveHooks()
  expect([rate?.value, rate?.message]).toEqual([7.1648, undefined])
  await choose(contract, 'moneykindid', 'DictCurrency', 0)
  // The two currencies agree with each other: 1 / 7.1648 is 0.139571 to six places.
  await vi.waitFor(() =>
    expect(valuesOf(contract, 'exchangerate', 'usdrate')).toEqual([1, 0.139571]),
  )
})

it('a rate that is typed before that of the currency comes stays', async () => {
  follow(contract, headRules)
  contract.findFormField('moneykindid')?.setFormFieldValue('1')
  // The rates are still on their way here. Only exchangerate, which nobody has touched, takes the
  // one that arrives.
  contract.findFormField('usdrate')?.enterText('0.15')
  await contract.settle()
  expect(valuesOf(contract, 'exchangerate', 'usdrate')).toEqual([1, 0.15])
})

it('a rate that an import has brought also stands where the record has it a second time', async () => {
  const imported = new ImportWriting()
  // Both fields name the same source, so they hold one rate twice. The 7.9 that the import writes
  // into the first also goes into the second, in place of the currency's own rate.
  const rates = { exchangerate: '1', usdrate: '1' }
  follow(contract, { moneykindid: { rates } }, undefined, imported)
  imported.takeUp(() => {
    contract.findFormField('moneykindid')?.setFormFieldValue('2')
    contract.findFormField('exchangerate')?.setFormFieldValue(7.9)
  })
  await contract.settle()
  expect(valuesOf(contract, 'exchangerate', 'usdrate')).toEqual([7.9, 7.9])
})

it('an entry fills the fields that take its columns, and clearing it empties them', async () => {
  // Each field to fill stands before the column it takes. The form has no field called missing, so
  // fillFields passes over that pair.
  const fill = { cdhsno: 'hsno', cdhsname: 'hsname', drawbackrate: 'backrate', missing: 'hsunit' }
  follow(line, { cdhsno: { fill } })
  const field = line.findFormField('cdhsno')
  const extra = { hsno: '9405', hsname: '灯具', backrate: 13 }
  field?.applyDictionarySelection([{ key: '5', value: '9405', filter: '', extra }])
  expect(valuesOf(line, 'cdhsno', 'cdhsname', 'drawbackrate')).toEqual(['9405', '灯具', 13])
  // He may have typed what the dictionary lacks.
  field?.applyDictionarySelection([{ key: '', value: '9406', filter: '' }])
  // An item without extra columns counts as typed: the field itself keeps 9406, but the name,
  // which came with the former entry, goes.
  expect(valuesOf(line, 'cdhsno', 'cdhsname')).toEqual(['9406', undefined])
  field?.enterText('94')
  expect(valuesOf(line, 'cdhsno', 'cdhsname', 'drawbackrate')).toEqual(['94', undefined, undefined])
  // Some dictionaries have no keys.
  field?.applyDictionarySelection([{ key: '', value: '9405', filter: '', extra }])
  // The last entry has an empty key, which equals the text of an emptied field. entryOf looks up
  // the last entry only for a field that holds something; otherwise clearing would fill in the old
  // name again.
  field?.clearInput()
  expect(valuesOf(line, 'cdhsno', 'cdhsname')).toEqual([undefined, undefined])
})

it('what is typed beside a contact whom nobody knows stays when his name is corrected', async () => {
  follow(contract, headRules)
  const [linker, email] = ['linker', 'linkemail'].map((name) => contract.findFormField(name))
  const type = (value: string) => linker?.applyDictionarySelection([{ key: '', value, filter: '' }])
  type('Jon')
  email?.enterText('john@example.com')
  type('John')
  expect(email?.value).toBe('john@example.com')
  const { extra } = await choose(contract, 'linker', 'DictCustLinkerFast', 1)
  expect(email?.value).toBe(extra?.email)
  // The address now stands there as a consequence of the chosen contact, so it goes with him,
  // unlike one that was typed.
  type('Johnny')
  expect(email?.value).toBeUndefined()
  // An address loaded with the record follows from no other field, and is kept like a typed one,
  // even while the name is emptied in between.
  contract.applyFormData({ linkemail: 'johnny@example.com' })
  type('Jonny')
  linker?.clearInput()
  type('Johnny')
  expect(email?.value).toBe('johnny@example.com')
})

it('a page sets up fields otherwise than their form, and that is no change', () => {
  contract.findFormField('custcontractno')?.setFieldValue('A-1')
  setUpFields(contract, {
    opname: { readOnly: true },
    linkemail: { definition: { dict_name: 'DictNumUnt', editorType: 'etDictInput' } },
    signdate: { valueIfEmpty: () => '2024-05-06' },
    custcontractno: { valueIfEmpty: 'B-2' },
    usdrate: { value: 0 },
    missing: { readOnly: true },
  })
  expect(contract.findFormField('opname')?.is_readonly).toBe(true)
  expect(contract.findFormField('linkemail')?.isFromDictionary).toBe(true)
  // The contract number held A-1 already, so B-2 is not used; the empty date takes what its
  // function gives, and 0 stands as a value of its own.
  expect(valuesOf(contract, 'signdate', 'custcontractno', 'usdrate')).toEqual([
    '2024-05-06',
    'A-1',
    0,
  ])
  expect(contract.isModified).toBe(false)
})
