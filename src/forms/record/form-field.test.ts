/*
 * Checks how a form field turns definitions, stored data, program values and typing into its
 * value, text, message and editor. The cases build a record with a single field through
 * makeRecord, from a preset kind and further options. What differs is the way in: setFieldValue
 * stands for the record's data and leaves the field unassigned, setFormFieldValue for the program,
 * and enterText, enterValue and chooseOption for the user.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { JsonMap } from '@/core/json'
import { editorKindOf } from '../fields/editor-kind'
import { RecordRowModel } from './record-row-model'
import { FieldDefinition } from '../fields/definition'

/**
 * "plain" differs from "money" only in having no precision, so the two show what rounding depends
 * on.
 */
const kinds: Record<string, JsonMap> = {
  text: { sys_type: 'nvarchar', data_type: 1, length: 20 },
  int: { sys_type: 'int', data_type: 3 },
  money: { sys_type: 'decimal', data_type: 4, precision: 2 },
  plain: { sys_type: 'decimal', data_type: 4 },
  date: { sys_type: 'datetime', control_type: 31 },
  dateTime: { sys_type: 'datetime' },
  flag: { sys_type: 'bit' },
  choice: { sys_type: 'int', dict_name: 'DictBoolean' },
}
/** A record with one field. */
function makeRecord(kind: string, options: JsonMap = {}) {
  // Options come last and win over the preset. An unknown kind such as '' adds nothing, so a case
  // can give its whole definition itself.
  const definition = new FieldDefinition({ field_name: 'X', ...kinds[kind], ...options })
  const row = new RecordRowModel(-1, 1)
  row.rebuildFormFields({ definitions: [definition] })
  const [field] = row.fields
  if (!field) throw new Error('no field')
  return { row, field }
}

const make = (kind: string, options?: JsonMap) => makeRecord(kind, options).field

describe('a definition', () => {
  // The sys_type settles the fieldType and the data_type the dataType: "int" with data_type 4
  // gives ftInt and dtFloat. Some data types bring a dictionary of their own, as 12 brings
  // DictUser. A text becomes a memo from a length of 1000 on, also where the length comes as a
  // string; 999 still is a single line.
  it.each<[JsonMap, Partial<FieldDefinition>, string]>([
    [{ data_type: 4 }, { fieldType: 'ftDateTime', dataType: 'dtNone' }, 'dateTime'],
    [
      { data_type: 4, sys_type: 'int' },
      { fieldType: 'ftInt', dataType: 'dtFloat', length: 11 },
      'int',
    ],
    [
      { data_type: 12, sys_type: 'nvarchar', editor_Type: 'EditorType.etText' },
      { dict_name: 'DictUser' },
      'dictionary',
    ],
    [
      { sys_type: 'nvarchar', dict_name: 'DICTUSER', control_type: 5 },
      { editorType: 'etDictMulti' },
      'multiDictionary',
    ],
    [
      { sys_type: 'nvarchar', dict_name: 'DictColor', control_string: '1' },
      { editorType: 'etDictInput' },
      'dictionary',
    ],
    [{ sys_type: 'nvarchar(max)', data_type: 11 }, { dict_name: '' }, 'memo'],
    [{ sys_type: 'nvarchar(max)', data_type: 12 }, { dict_name: 'DictUser' }, 'dictionary'],
    [{ sys_type: 'nvarchar(max)', data_type: 40 }, { dict_name: 'DictUser' }, 'multiDictionary'],
    [{ sys_type: 'nvarchar', length: 999 }, {}, 'text'],
    [{ sys_type: 'nvarchar', length: '1000' }, { length: 1000 }, 'memo'],
    [{ sys_type: 'mark', data_type: 9 }, { dict_name: 'DictTradeMark' }, 'brand'],
    [{ sys_type: 'decimal', control_type: 24 }, { precision: 3, length: 18 }, 'decimal'],
    [{ sys_type: 'decimal', control_type: 24, precision: 5 }, { precision: 5 }, 'decimal'],
    // What makes no sense takes its default.
    [{ sys_type: 'decimal', precision: -1 }, { precision: 0 }, 'decimal'],
    [
      { sys_type: 'INT', length: {}, precision: 'two', required: 'x' },
      { fieldType: 'ftString', length: 0, precision: 0, required: false },
      'text',
    ],
    [
      { data_type: 99, control_type: 44, is_visible: '' },
      { fieldType: 'ftUnKnow', controlType: 'ctNone', is_visible: true },
      'text',
    ],
  ])('%j gives %j and the editor %s', (definition, expected, editor) => {
    const field = make('', definition)
    // Only the listed properties are compared, so a row with {} checks nothing but the editor.
    expect(field.definition).toMatchObject(expected)
    expect(editorKindOf(field)).toBe(editor)
  })

  // An empty default gives 0 for money and '0' for a flag, but nothing for the other kinds here. A
  // default that does not fit is dropped: '7.9' leaves an int empty, while the same text written
  // by the program is cut to 7.
  it.each([
    ['money', '', 0],
    ['money', '2.5', 2.5],
    ['money', 'abc', undefined],
    ['int', '7.9', undefined],
    ['flag', '', '0'],
    ['date', '', undefined],
    ['date', 'soon', undefined],
    ['text', '', undefined],
  ])('of the kind %s with the default "%s" begins with %s', (kind, default_value, value) => {
    const field = make(kind, { default_value })
    field.applyDefaultValue()
    // A default does not count as assigned.
    expect([field.value, field.assigned]).toEqual([value, false])
  })

  it('without a caption shows the name, and hides what begins with an underscore', () => {
    expect(make('int', { field_caption: '' }).label).toBe('X')
    expect(editorKindOf(make('int', { field_name: '_x' }))).toBeUndefined()
  })
})

describe('a value from the program', () => {
  // Rounding goes by the decimals as written: 1.005 becomes 1.01, although the nearest double lies
  // just below it. An int is cut, 7.9 to 7, but 2.9999999999999996 is taken for the 3 it was meant
  // to be. Dates of 1900-01-01 and 1899-12-30 count as empty, and so does a day that does not
  // exist, such as 2024-02-30.
  it.each([
    ['money', '12.345', 12.35, '12.35'],
    ['money', 1.005, 1.01, '1.01'],
    ['money', 2, 2, '2'],
    ['money', 'abc', 0, '0'],
    ['money', '', undefined, ''],
    // Nobody has said how many decimals it may have.
    ['plain', '2.5', 2.5, '2.5'],
    ['plain', 91137.13 * 44.85, 4087500.2805, '4087500.2805'],
    ['plain', '6222021234567891', 6222021234567891, '6222021234567891'],
    ['int', '7.9', 7, '7'],
    ['int', 2.9999999999999996, 3, '3'],
    ['int', 12n, 12, '12'],
    ['date', '2024-03-05 14:00:00', '2024-03-05', '2024-03-05'],
    ['date', new Date(2024, 2, 5, 23, 59), '2024-03-05', '2024-03-05'],
    ['date', '1900-01-01', undefined, ''],
    ['date', '1899-12-30 00:00:00', undefined, ''],
    ['date', '2024-02-30', undefined, ''],
    ['dateTime', '2024-03-05', '2024-03-05 00:00:00', '2024-03-05 00:00:00'],
    ['flag', true, '1', '1'],
    ['flag', 'False', '0', '0'],
    ['text', null, undefined, ''],
  ])('of the kind %s: %s is kept as %s and shown as %s', (kind, given, value, text) => {
    const field = make(kind)
    field.setFormFieldValue(given)
    // The field counts as assigned even where the value comes out empty.
    expect([field.value, field.text, field.assigned]).toEqual([value, text, true])
  })

  it('replaces what is being typed', () => {
    const field = make('money')
    // The text is half typed and ends in the point; if it outlived the program's write, the field
    // would show '12.' over a value of 5.
    field.enterText('12.')
    field.setFormFieldValue(5)
    expect(field.text).toBe('5')
  })
})

describe('a value of a record', () => {
  // Stored values are not rounded, only their text is: 2.71549 stays and shows as 2.72. A long int
  // stays a string, since a double is exact only up to about 9 * 10^15. A date keeps its time of
  // day but shows the day alone.
  it.each([
    ['money', 2.71549, 2.71549, '2.72'],
    ['money', '3.10', 3.1, '3.1'],
    ['int', '1234567890123456789', '1234567890123456789', '1234567890123456789'],
    ['int', true, 1, '1'],
    ['choice', 'True', '1', '1'],
    ['date', '2024-03-05 14:20:00', '2024-03-05 14:20:00', '2024-03-05'],
    ['date', '1899-12-30 00:00:00', undefined, ''],
    ['flag', false, '0', '0'],
    // Some servers keep a status in such a column.
    ['flag', 2, '2', '2'],
    ['plain', 7.25, 7.25, '7.25'],
  ])('of the kind %s: %s stays %s, and shows as %s', (kind, given, value, text) => {
    const field = make(kind)
    field.setFieldValue(given)
    expect([field.value, field.text, field.assigned]).toEqual([value, text, false])
  })

  describe('is the same day', () => {
    // Without this, the tests that follow would run in the last zone.
    afterEach(() => void vi.unstubAllEnvs())

    it.each(['America/Los_Angeles', 'Asia/Shanghai', 'America/Santiago'])('in %s', (zone) => {
      vi.stubEnv('TZ', zone)
      // In Santiago this day began at one o'clock.
      for (const kind of ['date', 'dateTime']) {
        const field = make(kind)
        field.setFormFieldValue('2024-09-08')
        // Writing back what the field itself answered must not move the day or the hour.
        field.setFormFieldValue(field.value)
        expect(field.text).toBe(kind === 'date' ? '2024-09-08' : '2024-09-08 00:00:00')
      }
      // The day counts as written, not as converted: midnight UTC on March 10 is still March 9 in
      // Los Angeles, yet the field has to show March 10. Both ways in are checked, the record's
      // and the program's.
      for (const text of ['2024-03-10', '2024-03-10T00:00:00Z', '2024-03-10T23:30:00+08:00']) {
        const field = make('date')
        field.setFieldValue(text)
        const shown = field.text
        field.setFormFieldValue(text)
        expect([shown, field.value]).toEqual(['2024-03-10', '2024-03-10'])
      }
    })
  })
})

// The last two columns are the value held before the choice and the one after it. A key is always
// text, but choosing it gives an int field the number 1, while text and flag fields get '1'.
it.each<[string, JsonMap, unknown, unknown]>([
  ['int', {}, 3, 1],
  ['int', { dict_name: 'DictKinds' }, '3', 1],
  ['text', { dict_name: 'DictKinds' }, '3', '1'],
  ['flag', {}, '3', '1'],
])('offers a fixed few for %s with %j', (kind, options, stored, chosen) => {
  const field = make(kind, options)
  field.setFieldValue(3)
  const [first, ...others] = [1, 2, 3].map((key) => ({ key: `${key}`, text: `kind ${key}` }))
  if (!first) throw new Error('no option')
  // The options arrive after the value, which has to find its entry among them: the stored 3 then
  // shows as "kind 3".
  field.offer([first, ...others])
  expect([editorKindOf(field), field.value, field.text]).toEqual(['select', stored, 'kind 3'])
  field.chooseOption(first)
  expect([field.value, field.text]).toEqual([chosen, 'kind 1'])
})

describe('typing', () => {
  // A comma is read by what follows it: '1,234.50' has a thousands separator, '2,5' a decimal one,
  // and '1,5' in an int is an error. A value is kept even beside a message: '12.345' gives 12.35
  // and still complains of the decimals. Text loses its outer blanks, unless it has several lines
  // or consists of blanks alone.
  it.each([
    ['money', '1,234.50', 1234.5, undefined, '1234.5'],
    ['money', '1.2300', 1.23, undefined, '1.23'],
    ['money', '2,5', 2.5, undefined, '2.5'],
    ['money', '12.345', 12.35, 'common.number_scale', '12.345'],
    ['money', '1000000000', 1e9, 'common.number_required', '1000000000'],
    ['money', '12abc', undefined, 'common.number_required', '12abc'],
    ['money', '', undefined, 'common.field_required', ''],
    ['plain', '7.25', 7.25, undefined, '7.25'],
    ['int', '70,000', 70000, undefined, '70000'],
    ['int', '1.5', 1, 'common.integer_required', '1.5'],
    ['int', '1,5', 1, 'common.integer_required', '1,5'],
    ['text', ' 690 ', '690', undefined, '690'],
    ['text', 'Pan\n', 'Pan', undefined, 'Pan'],
    ['text', '  a\n  b\n', '  a\n  b', undefined, '  a\n  b'],
    ['text', '  ', '  ', undefined, '  '],
  ])('into %s: %j is kept as %s, with the message %s', (kind, typed, value, message, left) => {
    const field = make(kind, { required: true })
    // The field is required and empty, but nobody has touched it yet.
    expect(field.shownMessage).toBeUndefined()
    // Typing goes letter by letter, so that half-finished states such as '1,' are passed through
    // as well, and none of them may alter what the user sees.
    for (let end = 1; end <= typed.length; end++) field.enterText(typed.slice(0, end))
    // With nothing to type the loop does not run; clearing is then the touch that brings up the
    // message.
    if (!typed) field.clearInput()
    expect([field.text, field.value, field.shownMessage]).toEqual([typed, value, message])
    field.finishInput()
    // Leaving the field tidies the text, '1.2300' to '1.23', but what has a message stays as
    // typed, for the user to mend.
    expect(field.text).toBe(left)
  })

  it('comes before any message, unless a save has failed or the program tells why it left the field empty', () => {
    const { row, field } = makeRecord('money', { required: true })
    field.setFieldValue(0)
    // The program empties a field that had a value. The user had no part in it, so the missing
    // value is not held against him until a reason is given or findInvalidField turns the messages
    // on.
    field.setFormFieldValue(undefined)
    expect(field.shownMessage).toBeUndefined()
    field.emptyReason = 'no rate'
    expect(field.shownMessage).toBe('no rate')
    field.emptyReason = ''
    row.findInvalidField()
    expect(field.shownMessage).toBe('common.field_required')
  })

  it('is held back as long as the data of the choice have not come, but not the former one', () => {
    const { row, field } = makeRecord('text')
    field.setFieldValue('former')
    field.enterValue('chosen')
    field.isUnanswered = true
    expect(field.shownMessage).toBe('common.choose_again')
    // The page of the row was left without its changes: nobody hears of it.
    row.data.x = 'former'
    // The message belongs to the value 'chosen'. Once the record holds the former one again, there
    // is nothing left to choose anew.
    expect(field.shownMessage).toBeUndefined()
  })

  it('into a number with a dictionary gives a number, not a key', () => {
    const field = make('money', { dict_name: 'DictTaxRate' })
    field.enterText('0.174')
    // Writing the value back must leave it a number: 0.174 was rounded to 0.17 by the precision of
    // 2, and a dictionary key would be the text '0.17'.
    field.setFormFieldValue(field.value)
    expect([editorKindOf(field), field.value, field.text]).toEqual(['decimal', 0.17, '0.17'])
  })

  it('counts as no change where a value is confirmed as it is', () => {
    const { row, field } = makeRecord('date')
    field.setFieldValue('2024-03-05 00:00:00')
    // For a date the time of day does not count, so this is the same value as the stored one.
    field.enterValue('2024-03-05')
    expect(row.isModified).toBe(false)
    // What follows from it has not come.
    field.isIncomplete = true
    field.enterValue('2024-03-05')
    // Confirming the same day is a change this time, because the consequences of the value are
    // still owed.
    expect(row.isModified).toBe(true)
    const { field: number } = makeRecord('money')
    number.enterText('abc')
    // 'abc' has left the value undefined, which is also what clearing gives. The text has to go
    // although the value does not move.
    number.clearInput()
    expect(number.text).toBe('')
  })

  it('is announced with its value in place, also behind a listener that fails', () => {
    const { row, field } = makeRecord('money')
    const seen = vi.fn()
    // It is registered first, so the second listener is reached only if the failure of this one is
    // held back.
    row.onFieldChange(() => {
      throw new Error('a rule that fails')
    })
    const stop = row.onFieldChange(({ field }) => seen(field.value, row.data.x))
    field.enterText('1.5')
    stop()
    field.enterText('2')
    // One call with both numbers equal: field and record already had the new value when the
    // listener ran, and after stop() the '2' was no longer told.
    expect(seen.mock.calls).toEqual([[1.5, 1.5]])
  })
})
