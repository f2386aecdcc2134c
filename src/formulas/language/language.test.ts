/*
 * Feeds whole formula texts to evaluateFormulaText and compares what comes out, so reading,
 * priorities, operators and functions are tested together. The helper check turns a record into
 * one test per entry, with the formula as both key and title. Formulas that must fail stand in
 * separate lists and expect an error class. The last group also measures time, since even a far
 * too large formula has to end soon.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { evaluateFormulaText } from './evaluate'
import { FormulaDivisionByZeroError, FormulaEvaluationError, type FormulaValue } from './values'

beforeAll(() => void vi.spyOn(console, 'debug').mockImplementation(() => {}))
afterEach(() => vi.useRealTimers())

/** Integers are written 1n, other numbers 1. */
function check(cases: Record<string, FormulaValue>) {
  it.each(Object.entries(cases))('%s', (text, value) => {
    // toEqual keeps 3n and 3 apart, so a case also settles whether an integer or a real number
    // comes out.
    expect(evaluateFormulaText(text)).toEqual(value)
  })
}

describe('the operators', () => {
  // Equal priorities group from the left: 2 ^ 3 ^ 2 is 8 ^ 2 = 64. A sign takes its operand first,
  // so -2 ^ 2 is (-2) ^ 2 = 4. The left operand decides the kind: 'a' + 1 is a text, 1 + '2' is
  // 3n.
  check({
    '1 + 2 * 3': 7n,
    '(1 + 2) * 3': 9n,
    '10 - 4 - 3': 3n,
    '2 ^ 3 ^ 2': 64,
    '-2 ^ 2': 4,
    '2 * -3': -6n,
    '-(1+2)': -3n,
    '6 / 3': 2,
    '7 / 2': 3.5,
    '-7 % 3': 2n,
    '7 % -3': 1n,
    '-0.5 % 0.2': 0.1,
    '5 % 0': null,
    '9223372036854775807 + 1': -9223372036854775808n,
    '0x10 + 1.5e3 + .5': 1516.5,
    "'a' + 1": 'a1',
    "1 + '2'": 3n,
    "1 + 'x'": 1n,
    "'a' + 6 / 3": 'a2.0',
    "'1' = 1 AND 1 = 1.0": true,
    "'A' = 'a'": false,
    '9007199254740993 = 9007199254740992': false,
    '1 <> 1.5 and 2 >= 2': true,
    'NOT 1 = 2': true,
    "not 'abc'": true,
    'true xor true': false,
    '[True] and [UNIT PRICE] = 0': true,
    '6 XOR 3': 5n,
    "2 ^ 'x'": 0n,
  })

  it.each(["'a' < 'b'", 'TRUE AND 1', "-'a'", "TRUE + 'a'", 'TODATETIME(1) * 2'])(
    '%s has no value',
    (text) => expect(() => evaluateFormulaText(text)).toThrow(FormulaEvaluationError),
  )

  // The error for a zero divisor extends the general one, so only the narrower class tells them
  // apart.
  it('tell a division by zero from other faults', () => {
    expect(() => evaluateFormulaText('5 / (2 - 2.0)')).toThrow(FormulaDivisionByZeroError)
  })
})

describe('money', () => {
  // Plain binary arithmetic would give 0.30000000000000004 for 0.1 + 0.2 and 434.99999999999994
  // for 4.35 * 100.
  check({
    '0.1 + 0.2': 0.3,
    '0.1 + 0.2 = 0.3': true,
    '1000000.1 - 1000000': 0.1,
    '1.1 * 1.1': 1.21,
    '0.3 / 0.1': 3,
    '1 / 3 * 3': 1,
    '4.35 * 100': 435,
    '123456789.01 + 0.02 - 123456789.03': 0,
  })

  // A thousand addends make 1999 tokens, within the 5000 that the parser takes, and equal
  // priorities are read in a loop, so they don't nest.
  it('adds up over a long column', () => {
    expect(evaluateFormulaText(`0.1${' + 0.1'.repeat(999)}`)).toBe(100)
  })
})

describe('a text in a formula', () => {
  // A backslash keeps the apostrophe behind it from ending the text, yet stays in the result. VAL
  // evaluates the text that it is given, here after the two halves are joined.
  check({
    "'O''Brien'": "O'Brien",
    '"12"" pipe"': '12" pipe',
    "'it\\'s'": "it\\'s",
    "'a\u0001b'": "a'b",
    "'1 + 1'": '1 + 1',
    "'a,b)' + 'c'": 'a,b)c',
    "VAL('1 +' + '1')": 2n,
    "VAL('1 +')": null,
  })
})

describe('LIKE', () => {
  // 'abcbc' LIKE '*bc' needs a second try: the star first stops before the "bc" in the middle,
  // text is left over, and it has to take more.
  check({
    "'ABC' LIKE 'a*'": true,
    "'abc' LIKE 'abc*'": true,
    "'ab' LIKE 'ab?'": false,
    "'abcbc' LIKE '*bc'": true,
    "'d' LIKE '[!a-c]' and 'b' LIKE '[xa-c]'": true,
    "'x' LIKE '[]'": false,
    "'' LIKE '*'": true,
    "'ab' LIKE 'a%'": false,
    "'a.c' LIKE 'a.c' and NOT 'abc' LIKE 'a.c'": true,
  })
})

describe('the functions', () => {
  // IIF(1, 2, 3) gives 3n because the number 1 does not count as TRUE, and IIF(0 = 0, 0, 1 / 0)
  // shows that the branch not chosen never runs. Of several true cases in SWITCH the last wins.
  // REPLACECHAR applies its pairs one after another: "a" becomes "b", then "c".
  check({
    'ABS(-2.5)': 2.5,
    "ABS('x')": 0n,
    'CEILING(1.2) + FLOOR(-1.2)': 0n,
    'TRUNC(-1.7)': -1n,
    'ROUND(2.5, 0)': 3,
    'ROUND(-2.5, 0)': -3,
    'ROUND(2.675, 2)': 2.67,
    "ROUND('1.5', 0)": 0,
    'ROUND(1)': 0,
    'max(1, 3, 2) - Min(4, 2.5)': 0.5,
    "SUM('a', 'b', 'c')": 'cba',
    'SUM()': null,
    'AVG(1, 2)': 1.5,
    'MEDIAN(3, 1, 2)': 2n,
    'MEDIAN(1, 2, 3, 4)': 2.5,
    "TOINT('12.9')": 12n,
    "TOINT('abc')": 0n,
    "TOFLOAT(' 3 ')": 3,
    'TOSTRING(1.0)': '1.0',
    "TOSTRING('a#13#10b')": 'a\r\nb',
    "LEFT('abcdef', 2) + RIGHT('abcdef', 2) + LEFT('x', 5)": 'abefx',
    "SUBSTRING('abcdef', 2, 3)": 'bcd',
    "SUBINDEX('c', 'abcabc')": 3n,
    "SPLIT('a;b;c', ';', 2) + SPLIT('a;b', ';', 3)": 'b',
    "REPLACETEXT('a.b', '.', '-')": '---',
    "REPLACETEXT('a1b22', '\\d+', '$&')": 'a$&b$&',
    "REPLACETEXT('ababc', '(?:ab)+', 'x')": 'xc',
    "REPLACETEXT('12*30*45', '*', 'x')": '12x30x45',
    "REPLACECHAR('a.b*c', '.*a', ',xb') + REPLACECHAR('a', 'ab', 'bc')": 'b,bxcc',
    'CHAR(65) + QUOTEDSTR(5)': "A'5'",
    "FORMATFLOAT('#,##0.000', 2.5) + FORMATFLOAT('0', 2.5)": '2.5002.5',
    "GETPINYIN('中国上海abc零日')": 'ZGSHABCLR',
    "GETPINYIN('长沙厦门')": 'CSXM',
    "LEN('中文') + LEN(12)": 4n,
    'IIF(1, 2, 3)': 3n,
    'ISNULL(SUM(), 5)': 5n,
    'IIF(0 = 0, 0, 1 / 0)': 0n,
    "SWITCH(CASE(TRUE, 'x'), CASE(TRUE, 'y'), CASE(1 = 2, 'z'), 'none')": 'y',
    "SWITCH(CASE(FALSE, 'x'), 'none')": 'none',
    'SYSOPTION(12)': 12n,
  })

  it.each(["SUBSTRING('abc', 2, 5)", "MAX(1, 'a')", 'CASE(TRUE)', "CHAR('-1')", 'NOSUCH(1)'])(
    '%s fails',
    (text) => expect(() => evaluateFormulaText(text)).toThrow(FormulaEvaluationError),
  )
})

describe('dates', () => {
  // DATEDIFF subtracts its second date from the first and counts whole years only: 2023-01-02 to
  // 2024-01-01 is 0. Months in new Date count from 0, so the month added to 31 January ends on 29
  // February.
  check({
    "DATEDIFF('D', '2024-03-10', '2024-03-01')": 9n,
    "DATEDIFF('d', '2024-03-01 23:00', '2024-03-01 01:00')": 0n,
    "WORKDATEDIFF('M', '2024-03-01', '2024-01-01')": 1n,
    "DATEDIFF('Y', '2024-01-01', '2023-01-02')": 0n,
    "DATEDIFF('MI', '2024-01-01 01:30', '2024-01-01')": 90n,
    "DATEDIFF('constructor', '2024-01-01', '2023-01-02')": 0n,
    "DATEADD('M', 1, '2024-01-31')": new Date(2024, 1, 29),
    "DATEADD('Y', 1, '2024-02-29')": new Date(2025, 1, 28),
    "DATEADD('H', -1, '2024-01-01')": new Date(2023, 11, 31, 23),
    "DATEADD('D', 1.5, '2024-01-01')": 0n,
    "DATEADD('D', 2.0, '2024-01-01')": new Date(2024, 0, 3),
    "TODATETIME('2024-02-28') - 2.0 + 0.5": new Date(2024, 1, 26),
    "DATEPART('W', '2024-01-01')": '星期一',
    "DATEPART('y', '2024-05-06') * 100 + DATEPART('M', '2024-05-06')": 202405n,
    "DATEPART('WWW', '2024-01-01') + DATEPART('WW', '2024-05-31')": 6n,
    "TODATETIME('2024-02-28') + 2": new Date(2024, 2, 1),
    "TOSTRING(TODATETIME('2024-02-28 01:02'))": '2024-02-28 01:02:00.000',
  })

  it('know today', () => {
    // Only Date is faked; DATE() drops the 7:08 of this moment and NOW() keeps it.
    vi.useFakeTimers({ now: new Date(2024, 4, 6, 7, 8), toFake: ['Date'] })
    expect(evaluateFormulaText('DATE() + 7')).toEqual(new Date(2024, 4, 13))
    expect(evaluateFormulaText('NOW() - 1')).toEqual(new Date(2024, 4, 5, 7, 8))
  })
})

describe('a formula', () => {
  // '1) + 2' fails because more than brackets and semicolons follows the spare bracket; '12ab'
  // because a number may not run into a name.
  it.each(['1 2 + 3', '1) + 2', '2 * / 3', "'abc", '1 + ', 'a(', '12ab', '{x}.[y', '{a}.[b]', ''])(
    'that nobody understands fails: %s',
    (text) => {
      if (text) expect(() => evaluateFormulaText(text)).toThrow(FormulaEvaluationError)
      else expect(evaluateFormulaText(text)).toBe('')
    },
  )

  // A bracket still open at the end counts as closed. A name without a value gives null in lower
  // case and 0 in upper case.
  check({ 'ROUND((1 + 2) * 2, 0': 6, '(1 + 2));': 3n, 'qty * 2': null, 'QTY * 2': 0n })

  // The label goes into the title in place of texts of up to 200,000 characters. An overflowing
  // stack would throw a RangeError and fail the test, so the limits must act before it.
  it.each([
    ['no code', "constructor('return 1')()"],
    ['no prototype', '__PROTO__(1)'],
    ['no endless nesting', '('.repeat(100_000)],
    ['no endless signs', '- '.repeat(100_000)],
    ['no endless length', '1' + '+1'.repeat(100_000)],
    ['no growing text', `${'QUOTEDSTR('.repeat(60)}'a'`],
    ['no endless search', `REPLACETEXT('${'a'.repeat(50)}', '(a+)+b', 'x')`],
    ['no slow search', `REPLACETEXT('${'a'.repeat(30_000)}', 'a*a*a*b', 'x')`],
    ['no comparison with a long set', `'${'a'.repeat(50_000)}' LIKE '*[${'b-c'.repeat(50_000)}]'`],
    ['no slow comparison', `'${'a'.repeat(100_000)}' LIKE '*${'a'.repeat(50_000)}b'`],
    ['no slow reading', `CHAR(TOINT('${'1'.repeat(100_000)}x') - 1)`],
  ])('reaches %s', (_, text) => {
    // The call is synchronous and no timer in this thread could interrupt it, hence the measuring
    // by hand.
    const start = performance.now()
    expect(() => evaluateFormulaText(text)).toThrow(FormulaEvaluationError)
    // A busy machine takes longer; without a limit it would be minutes.
    expect(performance.now() - start).toBeLessThan(3000)
  })
})
