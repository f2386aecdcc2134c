/*
 * Runs sign-in, layouts, form definitions, records and automatic numbers against one sample
 * server. signIn opens a session and loads the definitions, openForm builds a record from what is
 * then cached, and field finds a field in it for the test to work on. The server keeps its request
 * log, its forms and its disturbed answers from test to test, so a disturbed path is put right
 * again by calling disturb with the path alone. Dictionary entries set by one test also stay for
 * the next, which makes the order of some tests matter.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { deleteLocalDatabaseFile } from '@/core/database'
import { isJsonMap, type JsonMap } from '@/core/json'
import { currentSession, login, signOut, startSignedInSession } from '@/core/session'
import { backgroundWrites } from '@/core/database/background-writes'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { overlay } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { screenSize } from '@/ui/theme/screen-size'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { AutoNumberField } from './auto-numbers/auto-number-field'
import { formatFieldValueForDisplay } from './display/field-value'
import { editorKindOf } from './fields/editor-kind'
import { parseFieldDefinitions } from './fields/definition'
import { fetchTrackingLayout, formLayoutService } from './layouts/layout-service'
import { LayoutStore } from './layouts/layout-store'
import { RecordRowModel } from './record/record-row-model'
import { loadDefinitions } from './sign-in'
import { formDefinitions } from './structures/form-definitions'
import { collectFormLayoutRequests, ModuleForms } from './structures/module-forms'

/**
 * vi.mock is moved above the imports, so its factory needs a variable that is hoisted with it. The
 * mock stands in for the panel in which the user would choose, and a test gives it the answer.
 */
const choose = vi.hoisted(() => vi.fn())
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: choose } }))

const server = await connectSampleServer()

async function signIn(userName = 'demo') {
  // The session has to be started before currentSession is read. A second call within a test
  // stands for a later sign-in on the same device, which finds what the first one has stored
  // there.
  await startSignedInSession(await login('demo123', userName))
  await loadDefinitions(currentSession())
}

/** The ids of the forms that were asked for at each path since the last look. */
function askedForms() {
  const asked = server.requests.flatMap(({ path, body }) => {
    const forms = isJsonMap(body) ? body.form_id_list : undefined
    if (!path.startsWith('ui/')) return []
    return [[path, Array.isArray(forms) ? forms.map(({ form_id }) => form_id) : 'all']]
  })
  // Empties the log in place, so the next call tells what came after this one. Some tests call
  // askedForms without using its answer, just to start from an empty log.
  server.requests.length = 0
  return asked
}

const layoutOf = (formId: number) =>
  formLayoutService()
    .findFormLayout(formId)
    ?.fields.map(({ field_name }) => field_name)

/** An edit form of a module, ready for input. */
async function openForm(
  moduleId: number,
  moduleName: string,
  { id = -1, detail = false, data = {} } = {},
) {
  const forms = new ModuleForms(moduleId, moduleName)
  // Has to finish first: the structure gives the id of the edit form, and the caches read below
  // are filled by then. Without cached definitions the row gets an empty list, and the trouble
  // shows later, when field throws.
  await forms.load()
  const formId = Number(forms.structure?.form_id_edit) + (detail ? 10 : 0)
  const row = new RecordRowModel(id, formId)
  row.rebuildFormFields({
    definitions: formDefinitions().getCachedTableFields(formId) ?? [],
    layout: formLayoutService().findFormLayout(formId)?.fields,
    data,
  })
  return row
}

const field = (row: RecordRowModel, name: string) => {
  const found = row.findFormField(name)
  if (!found) throw new Error(name)
  return found
}

/** Numbers a field as a module does it. */
const numberField = (row: RecordRowModel, name: string, powerId: number) => {
  // Has to come before applyDefaultValues and runBeforeSaveHooks, which make the number. powerId
  // and childNo pick the rules, as where a config below has power_id 1700 and child_no 0.
  const numbered = field(row, name)
  numbered.autoNumber = new AutoNumberField({ powerId, childNo: 0, field: numbered })
  return numbered
}

describe('the layouts', () => {
  beforeEach(() => signIn())
  afterEach(async () => {
    // A write still under way could otherwise meet the deletion. The next test then starts like a
    // device that has no layouts yet.
    await backgroundWrites()
    await deleteLocalDatabaseFile(currentSession().databaseName)
  })

  it('are all fetched at first, and later only where their version has moved', async () => {
    expect(askedForms()).toEqual([
      ['ui/form-set-change-default', 'all'],
      ['ui/form-set-default', 'all'],
    ])
    const form = server.store.forms.find(({ id }) => id === 50102)
    if (!form) throw new Error('no form')
    // One version moves, so the second sign-in asks for this layout alone; the third finds nothing
    // moved and stops after the list of changes. The server keeps three entries here, of which two
    // come out as fields.
    form.version += 1
    form.fields = form.fields.slice(0, 3)
    await signIn()
    expect(askedForms()).toEqual([
      ['ui/form-set-change-default', 'all'],
      ['ui/form-set-default', [50102]],
    ])
    await signIn()
    expect(askedForms()).toEqual([['ui/form-set-change-default', 'all']])
    expect(formLayoutService().findFormLayout(50102)?.fields).toHaveLength(2)
    expect(formLayoutService().findFormLayout(10002)?.groups.get('联系方式')).toMatchObject([
      { field_name: 'telno', is_must_input: false },
      { field_name: 'website' },
    ])
  })

  it.each([
    ['ui/form-set-change-default', { status: 500 }],
    ['ui/form-set-change-default', { body: '{"err_code":0,"result":null}' }],
    ['ui/form-set-default', { status: 500 }],
  ])(
    'serve as they are kept while there is no answer from %s, and no longer: %j',
    async (path, answer) => {
      // The layouts of the first sign-in have to be on the device before the server fails, or
      // there would be nothing to fall back on.
      await backgroundWrites()
      const form = server.store.forms.find(({ id }) => id === 10002)
      if (!form) throw new Error('no form')
      const { fields } = form
      form.version += 1
      form.fields = fields.slice(0, 3)
      server.disturb(path, answer)
      await signIn()
      server.disturb(path)
      expect(layoutOf(10002)).toContain('website')
      await formLayoutService().syncFormLayoutChanges([])
      expect(layoutOf(10002)).not.toContain('website')
      form.version += 1
      form.fields = fields
    },
  )

  it('stay as the device has them where the server tells of new ones, but not what they are', async () => {
    await backgroundWrites()
    server.disturb('ui/form-set-change-default', { status: 500 })
    await signIn()
    server.disturb('ui/form-set-change-default')
    // Now all forms have moved, so the sync asks for all, but the answer holds null. The layouts
    // on the device must survive that; website is the field that proves it.
    for (const form of server.store.forms) form.version += 1
    server.disturb('ui/form-set-default', { body: '{"err_code":0,"result":null}' })
    askedForms()
    await formLayoutService().syncFormLayoutChanges([])
    server.disturb('ui/form-set-default')
    expect(askedForms()).toContainEqual(['ui/form-set-default', 'all'])
    expect(layoutOf(10002)).toContain('website')
  })

  it('are fetched anew where the device can no longer read them', async () => {
    await backgroundWrites()
    // The prototype is patched so that the service's own store is hit. The failed read must not
    // end the sign-in: the layouts then come from the server.
    const read = vi.spyOn(LayoutStore.prototype, 'readFormSetRows')
    read.mockRejectedValue(new Error('disk I/O error'))
    await signIn()
    read.mockRestore()
    expect(layoutOf(10002)).toContain('website')
  })

  it('are fetched anew after a first time that failed', async () => {
    await backgroundWrites()
    await deleteLocalDatabaseFile(currentSession().databaseName)
    server.disturb('ui/form-set-default', { status: 500 })
    // With nothing kept on the device, the error that was bridged above ends the sign-in. It must
    // leave no trace that makes the next one believe it has the layouts.
    await expect(signIn()).rejects.toThrow()
    server.disturb('ui/form-set-default')
    await signIn()
    expect(formLayoutService().findFormLayout(10002)?.fields.length).toBeGreaterThan(10)
  })

  it('are fetched anew where the server has not told their fields', async () => {
    await backgroundWrites()
    await deleteLocalDatabaseFile(currentSession().databaseName)
    const untold = { err_code: 0, result: [{ form_id: 10002, data: null }] }
    server.disturb('ui/form-set-default', { body: JSON.stringify(untold) })
    await signIn()
    server.disturb('ui/form-set-default')
    await signIn()
    expect(layoutOf(10002)).toContain('website')
  })

  it('of another kind of device are others', async () => {
    // Has to be set before the sign-in, which fetches the layouts for the kind of device. The
    // whole file shares screenSize, hence the way back to mobile at the end.
    screenSize.deviceKind = 'tablet'
    await signIn()
    expect(formLayoutService().findFormLayout(10002)?.fields[4]).toMatchObject({
      row_id: 1,
      col_id: 1,
    })
    screenSize.deviceKind = 'mobile'
  })

  const ownLayout =
    'custname contractno signdate deliverydate contractmoney moneykindid pricetermid'.split(' ')

  it('of the user himself come first, and are asked for once', async () => {
    await signIn('linyue')
    askedForms()
    // 0 is left out of the requests. The two calls run side by side and still send one request for
    // each step. The user has a layout of his own for 170012 but none for 170022, which falls back
    // on the one for everybody.
    const forms = [170012, 170022, 0].map((form_id) => ({ form_id, form_type_ex: 0 }))
    await Promise.all([
      formLayoutService().syncFormLayoutChanges(forms),
      formLayoutService().syncFormLayoutChanges(forms),
    ])
    expect(askedForms()).toEqual([
      ['ui/form-set-change', [170012, 170022]],
      ['ui/form-set', [170012]],
    ])
    expect(layoutOf(170012)).toEqual(ownLayout)
    expect(layoutOf(170022)).toContain('goodsnum')
  })

  it('of the user himself are asked for once also where the server does not tell them', async () => {
    await signIn('linyue')
    askedForms()
    server.disturb('ui/form-set', { body: JSON.stringify({ err_code: 0, result: null }) })
    const forms = [{ form_id: 170012, form_type_ex: 0 }]
    await formLayoutService().syncFormLayoutChanges(forms)
    await formLayoutService().syncFormLayoutChanges(forms)
    server.disturb('ui/form-set')
    expect(askedForms()).toHaveLength(2)
    expect(layoutOf(170012)).toContain('custname')
  })

  it('are asked for by numbers, also where the server tells texts', async () => {
    await signIn('linyue')
    const result = [{ form_id: '170012', form_type_ex: '0', edit_num: '9' }]
    server.disturb('ui/form-set-change', { body: JSON.stringify({ err_code: 0, result }) })
    await formLayoutService().syncFormLayoutChanges([{ form_id: 170012, form_type_ex: 0 }])
    server.disturb('ui/form-set-change')
    expect(layoutOf(170012)).toEqual(ownLayout)
  })

  it('of the user himself move on with those of everybody where they are the same', async () => {
    const user = server.store.accounts.get('linyue')?.user
    const form = server.store.forms.find(({ id }) => id === 170022)
    if (!user || !form) throw new Error('no user or form')
    const { schemeId } = user
    const { fields } = form
    user.schemeId = -1
    await backgroundWrites()
    await deleteLocalDatabaseFile(currentSession().databaseName)
    // Without what the device keeps, both are fetched side by side.
    await startSignedInSession(await login('demo123', 'linyue'))
    const forms = [{ form_id: form.id, form_type_ex: 0 }]
    await formLayoutService().syncFormLayoutChanges(forms)
    // After the first sync the form moves on and shrinks to three entries. More than three fields
    // at the end would mean that the user's copy had stayed behind.
    form.version += 1
    form.fields = form.fields.slice(0, 3)
    await signIn('linyue')
    await formLayoutService().syncFormLayoutChanges(forms)
    user.schemeId = schemeId
    form.fields = fields
    expect(layoutOf(form.id)?.length).toBeLessThan(4)
  })
})

it.each([
  ['the fields of what the company has added', 'customize/field-list'],
  ["the user's own layouts", 'ui/form-set-change'],
])('opens a module without %s, if these are refused', async (_, path) => {
  await signIn()
  const refusal = JSON.stringify({ err_code: 3, err_msg: '没有权限', result: null })
  server.disturb(path, { body: refusal })
  const forms = new ModuleForms(1700, 'sale')
  await forms.load()
  expect(overlay.content?.text).toBe('没有权限')
  // A refusal is an answer: its text is shown and the module opens without that part. A failed
  // request is none, and load passes the error on.
  server.disturb(path, { status: 500 })
  await expect(forms.load()).rejects.toThrow()
  server.disturb(path)
})

it('fetches the layout of a follow-up, which is kept apart', async () => {
  await signIn()
  const source = { form_id: 7, form_type_ex: 0, form_type: '04', track_id: 5, custom_id: 0 }
  const layout = await fetchTrackingLayout({ ...source, module_id: 1700 })
  expect([layout.phone[1]?.row_id, layout.tablet[1]?.col_id]).toEqual([1, 1])
})

it('asks for the layouts of everything that belongs to a module', () => {
  // Ids of 0 are skipped. Table 12 gives 1201 to 1204 with type 1. Of the entries in
  // sub.customize_form, 7 gives four ids that end in 7, 9 keeps its own id, both with type 2, and
  // 8 gives none.
  const structure = {
    form_id: 1,
    form_id_edit: 2,
    form_id_detail: 0,
    sub: {
      fix_form: [{ form_id: 3, sub: { customize_table: [{ id: 12 }, { id: 0 }] } }],
      customize_form: [
        { id: 7, customize_form: 'product_parts' },
        { id: 8, customize_form: 'customize_form' },
        { id: 9, customize_form: 'attachment' },
      ],
    },
  }
  const ids = collectFormLayoutRequests(structure).map((form) => Object.values(form).join('/'))
  expect(ids.join(' ')).toBe(
    '1/0 2/0 3/0 1201/1 1202/1 1203/1 1204/1 104017/2 104027/2 104037/2 104057/2 9/2',
  )
})

it('asks once for the forms of a table that the structure does not tell of', async () => {
  await signIn()
  const forms = new ModuleForms(1700, 'sale')
  const table = { tableName: 'product', formId: 9, editFormId: 10 }
  server.requests.length = 0
  await forms.loadTableForms(table)
  await forms.loadTableForms(table)
  const asked = server.requests.filter(({ path }) => path === 'sale/field').map(({ body }) => body)
  expect(asked).toEqual([0, 1].map((style) => ({ name: 'product', style })))
  const fields = formDefinitions().getCachedTableFields(10)
  expect(fields?.map(({ field_name }) => field_name)).toContain('goodsNum')
})

it('tells forms of one name apart', async () => {
  await signIn()
  const forms = [9, 10].map((form_id) => ({ form_id, name: 'product', style: 0 }))
  await formDefinitions().preloadFormDefinitions(forms, 'sale/field-list')
  const fields = forms.map(({ form_id }) => formDefinitions().getCachedTableFields(form_id))
  expect(fields).toEqual([expect.anything(), expect.anything()])
})

it('asks again for a form that came without its fields', async () => {
  await signIn()
  const load = async () => {
    const form = { form_id: 9, name: 'product', style: 0 }
    await formDefinitions().preloadFormDefinitions([form], 'sale/field-list')
    return formDefinitions().getCachedTableFields(9) ?? []
  }
  // data is null, so the form is known without its fields. That must not count as loaded: the
  // second load below has to ask again.
  const result = [{ name: 'product', style: 0, data: null }]
  server.disturb('sale/field-list', { body: JSON.stringify({ err_code: 0, result }) })
  expect(await load()).toEqual([])
  server.disturb('sale/field-list')
  expect(await load()).not.toEqual([])
})

describe('a form', () => {
  // One sign-in serves the whole block, so dictionary entries set by one test are still there in
  // the next.
  beforeAll(() => signIn())

  it('shows its laid-out fields in order, and those that it needs besides stay hidden', async () => {
    const row = await openForm(1700, 'sale', {
      id: 25,
      data: { MONEYKINDID: '2', contractmoney: 1234.5, chgno: 3, Unknown: 'kept' },
    })
    const shown = row.fields.filter(editorKindOf).map(({ field_name }) => field_name)
    expect(shown.slice(0, 3)).toEqual(['contractno', 'signdate', 'custname'])
    expect(editorKindOf(field(row, '_custname'))).toBeUndefined()
    expect([field(row, 'moneykindid').text, field(row, 'ContractMoney').text]).toEqual([
      'USD',
      '1234.5',
    ])
    // Cards and tables find everything under the name in lower case.
    expect(row.data).toMatchObject({ moneykindid: '2', chgno: 3, unknown: 'kept' })
    // signdate comes before custname in the layout, so it is reported first though both are empty.
    // Nobody has touched custname, yet it shows its message once the record has been searched for
    // mistakes.
    expect(row.findInvalidField()?.field_name).toBe('signdate')
    expect(field(row, 'custname').shownMessage).toBe('common.field_required')
  })

  it('has an editor for every field there is, also for wrong ones', async () => {
    const row = await openForm(9001, 'every-editor')
    const kinds = new Set(row.fields.map(editorKindOf))
    expect(row.fields.length).toBeGreaterThan(80)
    // A hidden field would give undefined, so this form may have none. It covers 12 of the 16
    // kinds; another kind of editor in it changes the count.
    expect(kinds.has(undefined)).toBe(false)
    expect(kinds.size).toBe(12)
    expect(field(row, 'nodictionary').dictionary).toBeUndefined()
    field(row, 'unknowntype').enterText('still works')
    expect(field(row, 'unknowntype').value).toBe('still works')
  })

  it('keeps the name of a chosen record beside its key, and empties what depended on the last one', async () => {
    const row = await openForm(1700, 'sale')
    await row.applyDefaultValues()
    expect(field(row, 'linker').parentFilter).toMatchObject({ required: true, value: '' })
    const customer = field(row, 'custname')
    const pick = (key: string, value: string) =>
      customer.applyDictionarySelection([{ key, value, filter: '' }])
    pick('42', 'Garden Ltd')
    field(row, 'linker').applyDictionarySelection([{ key: '420', value: 'Anna', filter: '' }])
    // The picked key is the text 42, but _custname holds the number, since a value is converted to
    // the type of the field that takes it. The filter for linker turns it into text again.
    expect([customer.value, field(row, '_custname').value]).toEqual(['Garden Ltd', 42])
    expect(field(row, 'linker').parentFilter).toEqual({
      required: true,
      value: '42',
      multiValue: false,
    })

    const seen: string[] = []
    row.onFieldChange(({ field: { field_name, value }, item }) => {
      // The item comes with the announcement for custname alone, so the rule runs once. Setting
      // linker announces another change, but without an item, and the rule doesn't start itself
      // anew.
      seen.push(`${field_name} ${value}`)
      // A rule of the page fills in the contact of the new customer.
      if (item?.key === '43') field(row, 'linker').setFormFieldValue('Bo')
    })
    pick('42', 'Garden Ltd')
    expect(seen).toEqual([])
    // Another company of the same name.
    pick('43', 'Garden Ltd')
    // linker and its key are emptied first, then 43 goes to _custname and custid, and custname is
    // announced after them. The rule can therefore set linker to Bo without its being emptied
    // afterwards. 42 and 43 have the same caption, so the key must tell that something has
    // changed.
    expect(seen).toEqual([
      'linker undefined',
      '_linker undefined',
      '_custname 43',
      'custid 43',
      'custname Garden Ltd',
      'linker Bo',
    ])
    customer.clearInput()
    const keys = ['_custname', 'custid'].map((name) => field(row, name).value)
    expect([customer.text, ...keys]).toEqual(['', undefined, undefined])
  })

  it('lets a page name the field that limits a choice, and the dictionary', async () => {
    const row = await openForm(1700, 'sale', { data: { contractid: 7, linker: 'Anna' } })
    const linker = field(row, 'linker')
    // redefine changes the field of this record alone; the second record opened below still has
    // the dictionary of the shared definition.
    linker.redefine({ dict_name: 'DictCustomer', parent_dict_field_name: 'contractid' })
    expect(linker.parentFilter.value).toBe('7')
    // Nobody is asked to choose what he doesn't see.
    expect(linker.parentLabel).toBe(field(row, 'custname').label)
    linker.redefine({ parent_field_name: 'contractid' })
    expect(linker.parentLabel).toBeUndefined()
    linker.redefine({ parent_field_name: '', parent_dict_field_name: 'custid' })
    expect(linker.parentLabel).toBe(field(row, 'custname').label)
    const other = await openForm(1700, 'sale')
    expect(field(other, 'linker').dict_name).toBe('DictCustLinkerFast')
  })

  it('keeps keys and shows captions where the dictionary is held here', async () => {
    const ports = dictionaryCache().getCachedDictionary('DictHaven')
    // Two entries share the caption Other: CN-X comes first, so a search that ignored the country
    // would give it to a US record. The entries already there stay behind them, as the test needs
    // DEHAM. Tests below set lists of their own, so this one has to run before them.
    const other = (country: string) => ({ key: `${country}-X`, value: 'Other', filter: country })
    ports?.setItems([other('CN'), other('US'), ...ports.items])
    const open = (data: JsonMap) => openForm(100, 'customer', { data })

    const row = await open({ province: 'DEHAM|汉堡', country: 'DE' })
    const [country, province] = [field(row, 'country'), field(row, 'province')]
    expect([country.text, province.text]).toEqual(['DE|德国', 'DEHAM|汉堡'])
    // The server sends the caption of what depends on another field.
    expect(province.value).toBe('DEHAM')
    country.applyDictionarySelection([{ key: 'NL', value: 'NL|荷兰', filter: '' }])
    expect([country.value, province.value]).toEqual(['NL', undefined])

    const keyOfOther = async (data: JsonMap) =>
      field(await open({ ...data, province: 'Other' }), 'province').value
    // US-X fits the country US. Without a country two entries are called Other, and for DE there
    // is none, so the text stays as it came rather than get a wrong key.
    expect(await keyOfOther({ country: 'US' })).toBe('US-X')
    expect([await keyOfOther({}), await keyOfOther({ country: 'DE' })]).toEqual(['Other', 'Other'])
  })

  it('limits a choice by a default value, which no other field keeps the key of', async () => {
    await dictionaryCache().loadDictionary('DictCountry')
    const text = { sys_type: 'nvarchar' }
    const row = new RecordRowModel(-1, 1)
    row.rebuildFormFields({
      definitions: parseFieldDefinitions([
        { ...text, field_name: 'country', dict_name: 'DictCountry', default_value: 'DE' },
        { ...text, field_name: '_country' },
        { ...text, field_name: 'port', dict_name: 'DictHaven', parent_field_name: '_country' },
      ]),
    })
    // The default goes to country alone; _country, which port names as its parent, stays empty.
    // The filter then has to come from country itself.
    field(row, 'country').applyDefaultValue()
    expect(field(row, 'port').parentFilter.value).toBe('DE')
  })

  it('takes a text that was typed in place of a choice as a whole', () => {
    const row = new RecordRowModel(1, 1)
    const definition = { field_name: 'port', sys_type: 'nvarchar', dict_name: 'DictHaven' }
    row.rebuildFormFields({
      definitions: parseFieldDefinitions([{ ...definition, control_string: '1' }]),
      data: { port: 'Ghent; Bruges' },
    })
    expect(field(row, 'port').selectedItems.map(({ value }) => value)).toEqual(['Ghent; Bruges'])
  })

  it.each([
    ['Bags,Boxes', '3'],
    ['Bags,Cups', '1;4'],
  ])('finds the keys of the captions "%s", also where one holds a comma', (captions, keys) => {
    // The whole text counts first: Bags,Boxes is the caption of 3, not a list of 1 and 2. No
    // caption reads Bags,Cups, so there the comma separates, and the keys come out as 1;4.
    const entries = Object.entries({ 1: 'Bags', 2: 'Boxes', 3: 'Bags,Boxes', 4: 'Cups' })
    dictionaryCache()
      .getCachedDictionary('DictHaven')
      ?.setItems(entries.map(([key, value]) => ({ key, value, filter: 'CN' })))
    const text = { sys_type: 'nvarchar' }
    const row = new RecordRowModel(1, 1)
    row.rebuildFormFields({
      definitions: parseFieldDefinitions([
        { ...text, field_name: 'kind', dict_name: 'DictHaven', parent_field_name: 'country' },
        { ...text, field_name: 'country' },
      ]),
      data: { kind: captions, country: 'CN' },
    })
    expect(row.data.kind).toBe(keys)
  })

  it('reads a choice after the one that it depends on, wherever that stands', () => {
    const entry = (key: string, value: string, filter: string) => ({ key, value, filter })
    dictionaryCache()
      .getCachedDictionary('DictHaven')
      ?.setItems([
        entry('P1', 'North', 'CN'),
        entry('P2', 'North', 'US'),
        entry('C1', 'Centre', 'P1'),
        entry('C2', 'Centre', 'P2'),
      ])
    const choice = { sys_type: 'nvarchar', dict_name: 'DictHaven' }
    const row = new RecordRowModel(1, 1)
    // The definitions stand child before parent and can't be read in that order. US makes North
    // P2, and P2 makes Centre C2; read from the top, city would find two entries called Centre and
    // no region to choose by.
    row.rebuildFormFields({
      definitions: parseFieldDefinitions([
        { ...choice, field_name: 'city', parent_field_name: 'region' },
        { ...choice, field_name: 'region', parent_field_name: 'country' },
        { ...choice, field_name: 'country', dict_name: 'DictCountry' },
      ]),
      data: { city: 'Centre', region: 'North', country: 'US' },
    })
    expect(row.data).toEqual({ city: 'C2', region: 'P2', country: 'US' })
    // Under CN both parts are C1, joined with a semicolon. In the next text, old has no key, so
    // the whole stays as it is and doesn't become a mixture of key and caption.
    row.applyFormData({ city: 'Centre,Centre', region: 'North', country: 'CN' })
    expect(row.data.city).toBe('C1;C1')
    row.applyFormData({ city: 'Centre, old', region: 'North', country: 'CN' })
    expect(row.data.city).toBe('Centre, old')
  })

  it('finds the key of a choice also where the form lacks what that depends on', () => {
    dictionaryCache()
      .getCachedDictionary('DictHaven')
      ?.setItems([{ key: 'P1', value: 'North', filter: 'CN' }])
    const choice = { sys_type: 'nvarchar', dict_name: 'DictHaven' }
    const row = new RecordRowModel(1, 1)
    // Neither parent is on the form. region gets its key, portname keeps the caption. Apart from
    // the names the two definitions are the same, so the names of field and parent decide.
    row.rebuildFormFields({
      definitions: parseFieldDefinitions([
        { ...choice, field_name: 'region', parent_field_name: 'country' },
        { ...choice, field_name: 'portname', parent_field_name: 'portid' },
      ]),
      data: { region: 'North', portname: 'North' },
    })
    expect(row.data).toEqual({ region: 'P1', portname: 'North' })
  })

  it.each([
    ['a stored text', 1, 'nvarchar', '40'],
    ['a stored number', 1, 'int', '12'],
    ['the text of a copy', -1, 'nvarchar', '12'],
  ])('tells keys from entries that are called by numbers in %s', async (_, id, sys_type, place) => {
    // 12 is both a key and the caption of 40. In a stored text field it is read as a caption and
    // gives 40; in a number field, or in a record with the id -1, it is the key 12. Large can be
    // nothing but a caption and gives 7 in all three cases.
    const entries = { 40: '12', 12: '40', 7: 'Large' }
    dictionaryCache()
      .getCachedDictionary('DictHaven')
      ?.setItems(Object.entries(entries).map(([key, value]) => ({ key, value, filter: '3' })))
    const choice = { sys_type, dict_name: 'DictHaven', parent_field_name: 'store' }
    const row = new RecordRowModel(id, 1)
    row.rebuildFormFields({
      definitions: parseFieldDefinitions([
        { sys_type: 'int', field_name: 'store' },
        { ...choice, field_name: 'place' },
        { ...choice, field_name: 'other' },
      ]),
      data: { store: 3, place: 12, other: 'Large' },
    })
    await row.loadRowDictionaries()
    expect(row.data).toEqual({ store: 3, place, other: '7' })
  })

  it.each([
    ['whose key another field takes', ['custname', 'custid'], ['46', '47']],
    ['whose key nobody keeps', ['custname'], ['46', '47', '47']],
  ])('tells records of one name apart %s', async (_, names, announced) => {
    const kinds: Record<string, JsonMap> = {
      custname: { sys_type: 'nvarchar', dict_name: 'DictCustFast', parent_field_name: 'custid' },
      custid: { sys_type: 'int' },
    }
    await dictionaryCache().loadDictionary('DictCustFast')
    const row = new RecordRowModel(1, 1)
    const definitions = names.map((field_name) => ({ field_name, ...kinds[field_name] }))
    row.rebuildFormFields({ definitions: parseFieldDefinitions(definitions) })
    const chosen: unknown[] = []
    row.onFieldChange(({ item }) => item && chosen.push(item.key))
    // With custid on the form the second 47 is seen to be the one already chosen. Without it just
    // the name Garden is kept, so the choice is announced again, as it could be another record.
    for (const key of ['46', '47', '47']) {
      field(row, 'custname').applyDictionarySelection([{ key, value: 'Garden', filter: '' }])
    }
    expect(chosen).toEqual(announced)
    field(row, 'custname').clearInput()
    field(row, 'custname').clearInput()
    expect(row.data.custname).toBeUndefined()
  })

  it('takes 0 for no choice, unless there is such an entry', async () => {
    const rowOf = (dict_name: string) => {
      const row = new RecordRowModel(1, 1)
      const kind = { field_name: 'kind', sys_type: 'int', dict_name, required: true }
      const child = { field_name: 'child', sys_type: 'int', dict_name, parent_field_name: 'kind' }
      row.rebuildFormFields({
        definitions: parseFieldDefinitions([kind, child]),
        data: { kind: 0 },
      })
      const { text, message } = field(row, 'kind')
      return [text, message, field(row, 'child').parentFilter.value]
    }
    // DictCurrency has no entry 0: the field counts as empty, the required check complains and the
    // child gets no filter. In DictApproveStatus 0 is an entry, so the same value has a caption,
    // passes the check and filters as 0.
    expect(rowOf('DictCurrency')).toEqual(['', 'common.field_required', ''])
    const [text, ...others] = rowOf('DictApproveStatus')
    expect([text !== '', ...others]).toEqual([true, undefined, '0'])
  })

  it('runs its hooks in their order, up to the first that refuses', async () => {
    const row = await openForm(100, 'customer')
    const ran: string[] = []
    // push gives the new length, which is at least 1 here, so !! makes a hook that agrees and a
    // single ! one that refuses. The first hook is async and has to be awaited before its answer
    // counts.
    row.addRowHook('beforeSave', async () => !!ran.push('a'))
    const remove = row.addRowHook('beforeSave', () => !ran.push('b'))
    row.addRowHook('beforeSave', () => !!ran.push('c'))
    expect([await row.runBeforeSaveHooks(), ran]).toEqual([false, ['a', 'b']])
    remove()
    expect([await row.runBeforeSaveHooks(), ran]).toEqual([true, ['a', 'b', 'a', 'c']])
  })

  it('gives a new record its defaults, and leaves alone what it has', async () => {
    const row = await openForm(100, 'customer', { data: { credit: 500 } })
    await row.applyDefaultValues()
    // isactive had no value and takes its default, credit keeps the 500 it came with. Neither
    // counts as a change, so assigned stays false.
    expect([field(row, 'isactive').value, field(row, 'credit').value]).toEqual(['1', 500])
    expect(row.fields.some(({ assigned }) => assigned)).toBe(false)
  })
})

describe('automatic numbers', () => {
  beforeAll(() => signIn())
  // Just the date is faked; timers stay real, so that waiting for the server still works. Months
  // count from 0: this is 5 March 2024, which the numbers below show as 2403.
  beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date(2024, 2, 5, 9, 7) }))
  afterEach(() => void vi.useRealTimers())

  it('are made of their parts, and tell the server where the serial number goes', async () => {
    const row = await openForm(1700, 'sale')
    const contract = numberField(row, 'contractno', 1700)
    await row.applyDefaultValues()
    expect([contract.value, contract.is_readonly]).toEqual([undefined, true])
    await row.runBeforeSaveHooks()
    // SC is followed by year and month and by four stars, which hold the place of the serial
    // number. The 7 and the 4 in the next text fit that: the stars begin at the 7th character and
    // are 4.
    expect(contract.value).toBe('SC2403****')
    expect(field(row, '__contractno').value).toBe('1700\\0\\7\\4\\1700\u00030\u00032403')
  })

  it('show at once where the rules say so, and are forgotten when the user types his own', async () => {
    const row = await openForm(100, 'customer')
    const code = numberField(row, 'custno', 100)
    await row.applyDefaultValues()
    expect([code.text, code.assigned]).toEqual(['C*****', false])
    expect(field(row, '__custno').value).toBe('100\\0\\2\\5\\100\u00030')
    // Typing drops the automatic number together with the text in __custno. The save that follows
    // must not put a new number over what was typed.
    code.enterText('C-007')
    await row.runBeforeSaveHooks()
    expect([code.value, field(row, '__custno').value]).toEqual(['C-007', undefined])
  })

  it('leave a number that the record has brought along', async () => {
    const row = await openForm(100, 'customer', { id: -1, data: { custno: 'OLD-7' } })
    const code = numberField(row, 'custno', 100)
    await row.applyDefaultValues()
    expect(code.value).toBe('OLD-7')
    expect(field(row, '__custno').value).toBeUndefined()
  })

  it('can hold the unfinished number of the bill above', async () => {
    // The rules are put together in order: the text YH-, the contractno of the bill, a hyphen and
    // two places for the serial number. With SC**** in the bill this gives YH-SC****-**.
    const rules = [
      { id: 1, rule_type: 1, rule_str: 'YH-' },
      { id: 2, rule_type: 6, rule_str: 'contractno' },
      { id: 3, rule_type: 1, rule_str: '-' },
      { id: 4, rule_type: 4, rule_len: 2 },
    ]
    const config = { id: 12, power_id: 0, child_no: 12, rules }
    await signIn()
    server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result: [config] }) })
    const bill = await openForm(1700, 'sale')
    field(bill, 'contractno').setFormFieldValue('SC****')
    const row = new RecordRowModel(-1, 1)
    const lot = { field_name: 'lot', is_custom: true, data_type: 15, sys_type: 'nvarchar' }
    const definitions = parseFieldDefinitions([
      { ...lot, control_string: 'x|12' },
      { field_name: '_lot', sys_type: 'nvarchar' },
    ])
    row.rebuildFormFields({ definitions })
    // contractno stands in the bill and not in this row, so the row must know its owner before the
    // number is made.
    row.attachRowToOwner(bill)
    await row.applyDefaultValues()
    await field(row, 'lot').autoNumber?.generateAutoNumber()
    server.disturb('autonumber/list')
    expect(field(row, 'lot').value).toBe('YH-SC****-**')
    // Control characters enclose the bill's part, whose stars are not those of this number. They
    // count as characters: YH- and the enclosed part take 11, the hyphen is the 12th, and the two
    // stars begin at 13.
    expect(field(row, '_lot').value).toBe('YH-\u0004SC****\u0004-**\u00050\\12\\13\\2\\0\u000312')
  })

  it('follow what the user corrects before the record is saved in the end', async () => {
    const rules = [
      { id: 1, rule_type: 6, rule_str: 'custname' },
      { id: 2, rule_type: 4, rule_len: 4, relate_ids: '1' },
    ]
    const config = { id: 1, power_id: 1700, child_no: 0, auto_create_mode: 2, rules }
    await signIn()
    server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result: [config] }) })
    const row = await openForm(1700, 'sale')
    const contract = numberField(row, 'contractno', 1700)
    // The second round stands for a save after a correction. The number of the first round is
    // already in the field and must not be taken for one that the user has typed; it is made again
    // from the new customer.
    for (const customer of ['Ferneva', 'Istafield']) {
      field(row, 'custname').setFormFieldValue(customer)
      await row.runBeforeSaveHooks()
      expect(contract.value).toBe(`${customer}****`)
      expect(field(row, '__contractno').value).toContain(customer)
    }
    server.disturb('autonumber/list')
  })

  it('shorten the year only where the rule says so', async () => {
    // A lone y gives 24, and so does yy, but y beside other parts gives 2024. The four rules yield
    // 24, /2403, /202403 and /2024-03-05, joined in their order.
    const patterns = ['y', '/yymm', '/ymm', '/y-mm-dd']
    const rules = patterns.map((rule_str, index) => ({ id: index + 1, rule_type: 5, rule_str }))
    const config = { id: 1, power_id: 1700, child_no: 0, auto_create_mode: 2, rules }
    await signIn()
    server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result: [config] }) })
    const contract = numberField(await openForm(1700, 'sale'), 'contractno', 1700)
    await contract.autoNumber?.fixAutoNumberBeforeSave()
    server.disturb('autonumber/list')
    expect(contract.value).toBe('24/2403/202403/2024-03-05')
  })

  it('let the user choose a part of them while the record is being saved', async () => {
    const rules = [{ id: 1, rule_type: 3, dict_name: '私有字典：季节' }]
    const config = { id: 1, power_id: 1700, child_no: 0, auto_create_mode: 2, rules }
    await signIn()
    server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result: [config] }) })
    const row = await openForm(1700, 'sale')
    const contract = numberField(row, 'contractno', 1700)
    // First the request for the dictionaries fails, then the answer lacks the one that the rule
    // names. Both are reported in the overlay, and runBeforeSaveHooks doesn't throw.
    server.disturb('autonumber/dictionaries', { status: 500 })
    await row.runBeforeSaveHooks()
    expect(overlay.content?.look).toBe('error')
    const others = [{ id: 1, dict_type: 0, c_name: '颜色' }]
    server.disturb('autonumber/dictionaries', {
      body: JSON.stringify({ err_code: 0, result: others }),
    })
    await row.runBeforeSaveHooks()
    expect(overlay.content?.text).toBe('common.dictionary_not_found')
    server.disturb('autonumber/dictionaries')
    // The list without the dictionary is forgotten here, so that the third try asks the server
    // again and doesn't go by the old answer.
    currentSession().cache.forgetCachedValue('AutoNumberDictionary')

    choose.mockImplementation(async () => {
      // The save runs inside runOperation, but the screen must not be blocked while the user is
      // asked, or he could not choose.
      expect(overlay.blocks).toBe(false)
      return { key: 'SS' }
    })
    await runOperation(() => row.runBeforeSaveHooks())
    expect(contract.value).toBe('SS')
    server.disturb('autonumber/list')
  })

  it('leave the field to the user when the rules do not come, and try again as he saves', async () => {
    await signIn()
    server.disturb('autonumber/list', { status: 500 })
    const row = await openForm(1700, 'sale')
    const contract = numberField(row, 'contractno', 1700)
    await row.applyDefaultValues()
    // Without rules the field is open for typing, while in the first test it is read-only. The
    // failure must not be remembered, as the save below gets the rules and makes the number.
    expect([contract.is_readonly, contract.autoNumber?.canGenerate]).toEqual([false, false])
    server.disturb('autonumber/list')
    await row.runBeforeSaveHooks()
    expect(contract.value).toBe('SC2403****')
  })
})

describe('the display of values', () => {
  beforeAll(() => signIn())

  // Some cases mark a border: midnight of 1900-01-01 shows nothing, one second later it is a date.
  // In 1;9;2 the unknown 9 stays between two captions, and DE|德国, already a caption, is left as it
  // is.
  it.each<[string, unknown, string]>([
    ['column_decimal', 2.71549, '2.72'],
    ['column_decimal', '7', '7.00'],
    ['column_decimal', '2.5E-01', '0.25'],
    ['column_decimal', 'abc', ''],
    ['type3', 7.25, '7.25'],
    ['type3', '12.000', '12'],
    ['column_bit', '0', 'common.false'],
    ['column_bit', null, 'common.false'],
    ['column_bit', 'yes', 'common.true'],
    ['column_datetime', '1900-01-01 00:00:00', ''],
    ['column_datetime', '2024-03-05 07:08:09', '2024-03-05 07:08:09'],
    ['control31', '2024-03-05 07:08:09', '2024-03-05'],
    ['control31', '1900-01-01 00:00:01', '1900-01-01'],
    ['column_image', 'f00d', ''],
    ['column_nvarchar', ' 12 ', '12'],
    ['control4', 'DE', 'DE|德国'],
    ['control4', 'XX', 'XX'],
    ['control4', 'DE|德国', 'DE|德国'],
    ['control5', '1;9;2', '红色;9;蓝色'],
    ['flagchoice', true, '是'],
    ['onecustomer', 'Garden Ltd', 'Garden Ltd'],
    ['nodictionary', 'A', 'A'],
  ])('of %s: %j reads %j', async (name, value, text) => {
    await openForm(9001, 'every-editor')
    const definition = formDefinitions()
      .getCachedTableFields(900112)
      ?.find(({ field_name }) => field_name === name)
    // Tells a column that is not in the form from one that is shown wrongly.
    expect(definition).toBeDefined()
    expect(formatFieldValueForDisplay(definition, value)).toBe(text)
  })
})

it('forgets everything with the sign-out', async () => {
  await signIn()
  await openForm(100, 'customer')
  // A function, because the same look-ups are made before and after the sign-out. Afterwards they
  // must answer undefined and not throw, although the session is over.
  const known = () => [
    formLayoutService().findFormLayout(10002),
    formDefinitions().findFormDefinition(10002),
  ]
  expect(known()).toEqual([expect.anything(), expect.anything()])
  await signOut(currentSession())
  expect(known()).toEqual([undefined, undefined])
})
