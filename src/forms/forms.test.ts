import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { deleteLocalDatabaseFile } from '@/core/database'
import { isJsonMap } from '@/core/json'
import { serverList } from '@/core/servers'
import { login, session, signInSteps, signOut, startSignedInSession } from '@/core/session'
import { backgroundWrites } from '@/dict/background-writes'
import { screenSize } from '@/ui/theme/screen-size'
import { startSampleServer, type SampleServer } from '../../sample-server/server.ts'
import { AutoNumberField } from './auto-numbers/auto-number-field'
import { formatFieldValueForDisplay } from './display/field-value'
import { editorKindOf } from './editors/editor-kind'
import { fetchModuleLayout, fetchTrackingLayout, formLayoutService } from './layouts/layout-service'
import { RecordRowModel } from './record-row/record-row-model'
import { nextDetailRowId, RowModels } from './record-row/row-models'
import { installUnitConversion } from './record-row/unit-conversion'
import { loadDefinitions } from './sign-in'
import { formDefinitions } from './structures/form-definitions'
import { collectFormLayoutRequests, ModuleForms } from './structures/module-forms'

let server: SampleServer

beforeAll(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  server = await startSampleServer()
  serverList.addServerConnection('sample', '127.0.0.1', server.port, true)
  signInSteps.push(loadDefinitions)
})
afterAll(() => server.close())

async function signIn(userName = 'demo') {
  await login('demo123', userName)
  await startSignedInSession()
}

/** The ids of the forms that were asked for at each path since the last look. */
function askedForms() {
  const asked = server.requests.flatMap(({ path, body }) => {
    const forms = isJsonMap(body) ? body.form_id_list : undefined
    if (!path.startsWith('ui/')) return []
    return [[path, Array.isArray(forms) ? forms.map(({ form_id }) => form_id) : 'all']]
  })
  server.requests.length = 0
  return asked
}

const layoutOf = (formId: number) =>
  formLayoutService.findFormLayout(formId)?.fields.map(({ field_name }) => field_name)

/** An edit form of a module, ready for input. */
async function openForm(
  moduleId: number,
  moduleName: string,
  { id = -1, detail = false, data = {} } = {},
) {
  const forms = new ModuleForms(moduleId, moduleName)
  await forms.load()
  const formId = Number(forms.structure?.form_id_edit) + (detail ? 10 : 0)
  const row = new RecordRowModel(id, formId)
  row.rebuildFormFields({
    definitions: formDefinitions.findFormDefinition(formId)?.data ?? [],
    layout: formLayoutService.findFormLayout(formId)?.fields,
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
  const numbered = field(row, name)
  numbered.autoNumber = new AutoNumberField({ powerId, childNo: 0, field: numbered, row })
  return numbered
}

describe('the layouts', () => {
  beforeEach(() => signIn())
  afterEach(async () => {
    await backgroundWrites()
    await deleteLocalDatabaseFile(session.guid)
  })

  it('are all fetched at first, and later only where their version has moved', async () => {
    expect(askedForms()).toEqual([
      ['ui/form-set-change-default', 'all'],
      ['ui/form-set-default', 'all'],
    ])
    const form = server.store.forms.find(({ id }) => id === 50102)
    if (!form) throw new Error('no form')
    form.version += 1
    form.fields = form.fields.slice(0, 3)
    await signIn()
    expect(askedForms()).toEqual([
      ['ui/form-set-change-default', 'all'],
      ['ui/form-set-default', [50102]],
    ])
    await signIn()
    expect(askedForms()).toEqual([['ui/form-set-change-default', 'all']])
    expect(formLayoutService.findFormLayout(50102)?.fields).toHaveLength(2)
    expect(formLayoutService.findFormLayout(10002)?.groups.get('联系方式')).toMatchObject([
      { field_name: 'tel', is_must_input: false },
      { field_name: 'website' },
    ])
  })

  it.each(['ui/form-set-change-default', 'ui/form-set-default'])(
    'serve as they are kept while there is no answer from %s',
    async (path) => {
      await backgroundWrites()
      for (const form of server.store.forms) form.version += 1
      server.disturb(path, { status: 500 })
      await signIn()
      server.disturb(path)
      expect(layoutOf(10002)).toContain('website')
    },
  )

  it('are fetched anew after a first time that failed', async () => {
    await backgroundWrites()
    await deleteLocalDatabaseFile(session.guid)
    server.disturb('ui/form-set-default', { status: 500 })
    await expect(signIn()).rejects.toThrow()
    server.disturb('ui/form-set-default')
    await signIn()
    expect(formLayoutService.findFormLayout(10002)?.fields.length).toBeGreaterThan(10)
  })

  it('of another kind of device are others', async () => {
    screenSize.deviceKind = 'tablet'
    await signIn()
    expect(formLayoutService.findFormLayout(10002)?.fields[4]).toMatchObject({
      row_id: 1,
      col_id: 1,
    })
    screenSize.deviceKind = 'mobile'
  })

  it('of the user himself come first, and are asked for once', async () => {
    await signIn('linyue')
    askedForms()
    const forms = [170012, 170022, 0].map((form_id) => ({ form_id, form_type_ex: 0 }))
    await Promise.all([
      formLayoutService.syncFormLayoutChanges(forms),
      formLayoutService.syncFormLayoutChanges(forms),
    ])
    expect(askedForms()).toEqual([
      ['ui/form-set-change', [170012, 170022]],
      ['ui/form-set', [170012]],
    ])
    expect(layoutOf(170012)).toEqual(['custname', 'contractno', 'contractdate', 'amount'])
    expect(layoutOf(170022)).toContain('goodsnum')
  })
})

it('fetches the layouts that a page has of its own', async () => {
  await signIn()
  const source = { form_id: 7, form_type_ex: 0, form_type: '04', track_id: 5, custom_id: 0 }
  for (const layout of [
    await fetchModuleLayout('sale', 170022),
    await fetchTrackingLayout({ ...source, module_id: 1700 }),
  ]) {
    expect([layout.phone[1]?.row_id, layout.tablet[1]?.col_id]).toEqual([1, 1])
  }
})

it('asks for the layouts of everything that belongs to a module', () => {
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
    '1/0 2/0 3/0 1201/2 1202/2 1203/2 1204/2 104017/4 104027/4 104037/4 104057/4 9/4',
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
  const fields = formDefinitions.getCachedTableFields(10)
  expect(fields?.map(({ field_name }) => field_name)).toContain('goodsnum')
})

describe('a form', () => {
  beforeAll(() => signIn())

  it('shows its laid-out fields in order, and those that it needs besides stay hidden', async () => {
    const row = await openForm(1700, 'sale', { id: 25, data: { CURRENCY: '2', amount: 1234.5 } })
    const shown = row.fields.filter(editorKindOf).map(({ field_name }) => field_name)
    expect(shown.slice(0, 3)).toEqual(['contractno', 'contractdate', 'custname'])
    expect(row.fields.at(-1)?.field_name.startsWith('_')).toBe(true)
    expect([field(row, 'currency').text, field(row, 'Amount').text]).toEqual(['USD', '1234.5'])
    expect(row.findInvalidField()?.field_name).toBe('contractdate')
    expect(field(row, 'custname').shownMessage).toBe('common.field_required')
  })

  it('has an editor for every field there is, also for wrong ones', async () => {
    const row = await openForm(9001, 'every-editor')
    const kinds = new Set(row.fields.map(editorKindOf))
    expect(row.fields.length).toBeGreaterThan(80)
    expect(kinds.has(undefined)).toBe(false)
    expect(kinds.size).toBe(13)
    expect(field(row, 'nodictionary').dictionary).toBeUndefined()
    field(row, 'unknowntype').enterText('still works')
    expect(field(row, 'unknowntype').value).toBe('still works')
  })

  it('keeps the name of a chosen record beside its key, and empties what depended on the last one', async () => {
    const row = await openForm(1700, 'sale')
    await row.applyDefaultValues()
    expect(field(row, 'linkman').parentFilter).toMatchObject({ required: true, value: '' })
    const customer = field(row, 'custname')
    const pick = (key: string, value: string) =>
      customer.applyDictionarySelection([{ key, value, filter: '' }])
    pick('42', 'Garden Ltd')
    field(row, 'linkman').applyDictionarySelection([{ key: '420', value: 'Anna', filter: '' }])
    expect([customer.value, field(row, '_custname').value]).toEqual(['Garden Ltd', 42])
    expect(field(row, 'linkman').parentFilter).toEqual({
      required: true,
      value: '42',
      multiValue: false,
    })

    const seen = vi.fn()
    row.onFieldChange((change) => seen(change.field.field_name, change.item?.key))
    pick('42', 'Garden Ltd')
    expect(seen).not.toHaveBeenCalled()
    // Another company of the same name.
    pick('43', 'Garden Ltd')
    expect(seen).toHaveBeenCalledWith('custname', '43')
    expect([field(row, 'linkman').value, field(row, '_linkman').value]).toEqual([
      undefined,
      undefined,
    ])
    customer.clearInput()
    expect([customer.text, field(row, '_custname').value]).toEqual(['', undefined])
  })

  it('keeps keys and shows captions where the dictionary is held here', async () => {
    const row = await openForm(100, 'customer', { data: { country: 'DE', port: 'DEHAM|汉堡' } })
    expect([field(row, 'country').text, field(row, 'port').text]).toEqual(['DE|德国', 'DEHAM|汉堡'])
    // The server sends the caption of what depends on another field.
    expect(field(row, 'port').value).toBe('DEHAM')
    field(row, 'country').applyDictionarySelection([{ key: 'NL', value: 'NL|荷兰', filter: '' }])
    expect([field(row, 'country').value, field(row, 'port').value]).toEqual(['NL', undefined])
  })

  it('runs its hooks in their order, up to the first that refuses', async () => {
    const row = await openForm(100, 'customer')
    const ran: string[] = []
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
    expect([field(row, 'isactive').value, field(row, 'credit').value]).toEqual([true, 500])
    expect(row.fields.some(({ assigned }) => assigned)).toBe(false)
  })
})

it('keeps the standard unit of goods in step with what the user enters', async () => {
  await signIn()
  const row = await openForm(1700, 'sale', { detail: true })
  installUnitConversion(row, { unit: 'GoodsUnit', quantity: 'GoodsNum' })
  await row.applyDefaultValues()
  await row.runBeforeSaveHooks()
  expect(row.fields.some(({ assigned }) => assigned)).toBe(false)
  field(row, 'goodsunit').applyDictionarySelection([{ key: 'SET', value: '套', filter: '' }])
  field(row, 'goodsnum').enterText('1,200')
  const values = ['stdunit', 'stdnum', 'unitrate'].map((name) => field(row, name).value)
  expect(values).toEqual(['SET', 1200, 1])
})

it('makes each record of a table once, and none that was deleted', () => {
  const rows = new RowModels(1, () => ({ definitions: [{ field_name: 'a', data_type: 1 }] }))
  const created = vi.fn()
  rows.onRowCreated(created)
  rows.deletedIds.add(7)
  const row = rows.getOrCreateRowModel(nextDetailRowId([5, -1, -3]))
  expect([row?.recordId, row?.fields.length]).toEqual([-4, 1])
  expect(rows.getOrCreateRowModel(-4)).toBe(row)
  expect([rows.getOrCreateRowModel(0), rows.getOrCreateRowModel(7)]).toEqual([undefined, undefined])
  expect(created).toHaveBeenCalledOnce()
})

describe('automatic numbers', () => {
  beforeAll(() => signIn())
  beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date(2024, 2, 5, 9, 7) }))
  afterEach(() => void vi.useRealTimers())

  it('are made of their parts, and tell the server where the serial number goes', async () => {
    const row = await openForm(1700, 'sale')
    const contract = numberField(row, 'contractno', 1700)
    await row.applyDefaultValues()
    expect([contract.value, contract.is_readonly]).toEqual([undefined, true])
    await row.runBeforeSaveHooks()
    expect(contract.value).toBe('SC2403****')
    expect(field(row, '__contractno').value).toBe('1700\\0\\7\\4\\1700\u00030\u00032403')
  })

  it('show at once where the rules say so, and are forgotten when the user types his own', async () => {
    const row = await openForm(100, 'customer')
    const code = numberField(row, 'code', 100)
    await row.applyDefaultValues()
    expect([code.text, code.assigned]).toEqual(['C*****', false])
    expect(field(row, '__code').value).toBe('100\\0\\2\\5\\100\u00030')
    code.enterText('C-007')
    await row.runBeforeSaveHooks()
    expect([code.value, field(row, '__code').value]).toEqual(['C-007', undefined])
  })

  it('can hold the unfinished number of the bill above', async () => {
    const bill = await openForm(1700, 'sale')
    field(bill, 'contractno').setFormFieldValue('SC****')
    const row = new RecordRowModel(-1, 1)
    const definition = { field_name: 'lot', is_custom: true, data_type: 15, sys_type: 'nvarchar' }
    row.rebuildFormFields({
      definitions: [
        { ...definition, control_string: 'x|12' },
        { field_name: '_lot', sys_type: 'nvarchar' },
      ],
    })
    row.attachRowToOwner(bill)
    await row.applyDefaultValues()
    await field(row, 'lot').autoNumber?.generateAutoNumber()
    expect(field(row, 'lot').value).toBe('YH-SC****-**')
    expect(field(row, '_lot').value).toBe('YH-\u0004SC****\u0004-**\u00050\\12\\13\\2\\0\u000312')
  })

  it('leave the field to the user when the rules do not come', async () => {
    await signIn()
    server.disturb('autonumber/list', { status: 500 })
    const row = await openForm(1700, 'sale')
    const contract = numberField(row, 'contractno', 1700)
    await row.applyDefaultValues()
    expect([contract.is_readonly, contract.autoNumber?.canGenerate]).toEqual([false, false])
    server.disturb('autonumber/list')
  })
})

describe('the display of values', () => {
  beforeAll(() => signIn())

  it.each<[string, unknown, string]>([
    ['column_decimal', 2.71549, '2.72'],
    ['column_decimal', '7', '7.00'],
    ['column_decimal', 'abc', ''],
    ['column_bit', '0', 'common.false'],
    ['column_bit', null, 'common.false'],
    ['column_bit', 'yes', 'common.true'],
    ['column_datetime', '1900-01-01 00:00:00', ''],
    ['column_datetime', '2024-03-05 07:08:09', '2024-03-05 07:08:09'],
    ['control31', '2024-03-05 07:08:09', '2024-03-05'],
    ['column_image', 'f00d', ''],
    ['column_nvarchar', ' 12 ', '12'],
    ['control4', 'DE', 'DE|德国'],
    ['control4', 'XX', ''],
    ['control4', 'DE|德国', 'DE|德国'],
    ['control5', '1;9;2', '红色;蓝色'],
    ['onecustomer', 'Garden Ltd', 'Garden Ltd'],
    ['nodictionary', 'A', 'A'],
  ])('of %s: %j reads %j', async (name, value, text) => {
    await openForm(9001, 'every-editor')
    const definition = formDefinitions
      .getCachedTableFields(900112)
      ?.find(({ field_name }) => field_name === name)
    expect(definition).toBeDefined()
    expect(formatFieldValueForDisplay(definition, value)).toBe(text)
  })
})

it('forgets everything with the sign-out', async () => {
  await signIn()
  await openForm(100, 'customer')
  await signOut()
  expect(formLayoutService.findFormLayout(10002)).toBeUndefined()
  expect(formDefinitions.findFormDefinition(10002)).toBeUndefined()
})
