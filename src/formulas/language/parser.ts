import { FormulaEvaluationError, readNumber, type FormulaValue } from './values'

/** An operator is a call under its own sign; "~" is the sign before a single operand. */
export type Expression =
  | { kind: 'value'; value: FormulaValue }
  /** A field of the bill, such as "{frmSale.Products}.[price]". */
  | { kind: 'reference'; text: string; isInText?: boolean }
  | { kind: 'name'; text: string }
  | { kind: 'call'; name: string; args: Expression[] }

const operatorPriority = new Map([
  ...['AND', 'OR', 'XOR'].map((sign) => [sign, 1] as const),
  ...['=', '<>', '<', '>', '<=', '>='].map((sign) => [sign, 3] as const),
  ...['+', '-', 'LIKE'].map((sign) => [sign, 4] as const),
  ...['*', '/', '%'].map((sign) => [sign, 5] as const),
  ['^', 6],
])
const NOT_PRIORITY = 2
const SIGN_PRIORITY = 6

// Far more than any formula needs, and little enough for the stack of a phone.
const MAX_TOKENS = 5000
const MAX_NESTING = 200

const nameCharacter = String.raw`[^\s.:;,+\-<>/*%^=()[\]|&~@#$\\\x60{}'"]`
const tokenKinds = [
  String.raw`(\{[^\]]*\])`,
  String.raw`'((?:''|\\'|[^'])*)'`,
  String.raw`"((?:""|\\"|[^"])*)"`,
  // What "concat" puts between its texts may stand without quotes: ; or #13#10.
  String.raw`((?:#\d+)+|[^\w\s'"(){}[\],](?=\s*,))`,
  String.raw`(0x[\da-f]+|(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)(?!${nameCharacter})`,
  String.raw`\[([^\]]+)\]`,
  String.raw`((?!\d)${nameCharacter}+)`,
  String.raw`(>=|<=|<>|\S)`,
]
const tokenPattern = new RegExp(String.raw`\s*(?:${tokenKinds.join('|')})`, 'iy')

type FormulaToken =
  | { kind: 'operand'; operand: Expression }
  | { kind: 'name'; text: string }
  | { kind: 'sign'; text: string }
  | { kind: 'end' }

/** What stands between two commas without anything between them. */
const nothing: Expression = { kind: 'value', value: null }

/** Reads a formula; one that is not understood has no result rather than that of its first half. */
export function parseFormula(text: string): Expression {
  return new Parser(text).parse()
}

class Parser {
  private position = 0
  private tokens = 0
  private nesting = 0
  private token: FormulaToken

  constructor(private readonly text: string) {
    this.token = this.nextFormulaToken()
  }

  parse(): Expression {
    const expression = this.parseFormulaExpression(0)
    // One bracket too many at the end changes nothing, nor does the end mark of a statement.
    while (this.takeSign(')') || this.takeSign(';'));
    if (this.token.kind !== 'end') this.fail()
    return expression
  }

  /** Takes in the operators that bind closer than the given priority; equal ones group from the left. */
  private parseFormulaExpression(priority: number): Expression {
    this.nesting += 1
    if (this.nesting > MAX_NESTING) throw new FormulaEvaluationError('nested too deeply')
    let left = this.parseOperand()
    for (;;) {
      const sign = this.token.kind === 'sign' ? this.token.text : ''
      const own = operatorPriority.get(sign) ?? 0
      if (own <= priority) break
      this.advance()
      left = { kind: 'call', name: sign, args: [left, this.parseFormulaExpression(own)] }
    }
    this.nesting -= 1
    return left
  }

  private parseOperand(): Expression {
    const { token } = this
    if (token.kind === 'operand') {
      this.advance()
      return token.operand
    }
    if (token.kind === 'name') {
      this.advance()
      if (!this.takeSign('(')) return { kind: 'name', text: token.text }
      return { kind: 'call', name: token.text.toUpperCase(), args: this.parseArguments() }
    }
    if (this.takeSign('(')) {
      const group = this.parseFormulaExpression(0)
      this.close()
      return group
    }
    if (this.takeSign('+')) return this.parseFormulaExpression(SIGN_PRIORITY)
    if (this.takeSign('-')) return call('~', this.parseFormulaExpression(SIGN_PRIORITY))
    if (this.takeSign('NOT')) return call('NOT', this.parseFormulaExpression(NOT_PRIORITY))
    return this.fail()
  }

  private parseArguments(): Expression[] {
    const args: Expression[] = []
    if (this.takeSign(')')) return args
    do args.push(this.isAt(',') ? nothing : this.parseFormulaExpression(0))
    while (this.takeSign(','))
    this.close()
    return args
  }

  /** A bracket that the end of the text leaves open counts as closed. */
  private close() {
    if (!this.takeSign(')') && this.token.kind !== 'end') this.fail()
  }

  private isAt(sign: string) {
    return this.token.kind === 'sign' && this.token.text === sign
  }

  private takeSign(text: string) {
    if (!this.isAt(text)) return false
    this.advance()
    return true
  }

  private advance() {
    this.token = this.nextFormulaToken()
  }

  private nextFormulaToken(): FormulaToken {
    tokenPattern.lastIndex = this.position
    const match = tokenPattern.exec(this.text)
    if (!match) return { kind: 'end' }
    this.position = tokenPattern.lastIndex
    this.tokens += 1
    if (this.tokens > MAX_TOKENS) throw new FormulaEvaluationError('too long')

    const [, reference, text, quoted, separator, number, bracketed, word, sign] = match
    if (sign) return { kind: 'sign', text: sign }
    const name = word ?? bracketed
    if (name) return readWord(name)
    if (separator) return operand(separator)
    if (number) return operand(readNumber(number) ?? 0n)
    if (reference) return { kind: 'operand', operand: { kind: 'reference', text: reference } }
    return readText(
      text === undefined ? stripFormulaQuotes(quoted ?? '', '"') : stripFormulaQuotes(text, "'"),
    )
  }

  private fail(): never {
    const read = this.text.slice(0, this.position)
    throw new FormulaEvaluationError(`not understood after "${read.slice(-40)}"`)
  }
}

function call(name: string, arg: Expression): Expression {
  return { kind: 'call', name, args: [arg] }
}

function operand(value: FormulaValue): FormulaToken {
  return { kind: 'operand', operand: { kind: 'value', value } }
}

/** U+0001 is the server's way to write an apostrophe. */
function stripFormulaQuotes(text: string, quote: string) {
  return text.replaceAll(quote + quote, quote).replaceAll('\u0001', "'")
}

/** A field between the quotes stands for its value there. */
function readText(text: string): FormulaToken {
  if (!text.includes('}.[')) return operand(text)
  const parts = text.split(/(\{[^{}]*\}\.\[[^[\]]*\])/)
  const expressions = parts.map((part, index): Expression =>
    index % 2 ? { kind: 'reference', text: part, isInText: true } : { kind: 'value', value: part },
  )
  const joined = expressions.reduce((left, right) => ({
    kind: 'call',
    name: '+',
    args: [left, right],
  }))
  return { kind: 'operand', operand: joined }
}

function readWord(text: string): FormulaToken {
  const word = text.toUpperCase()
  if (word === 'TRUE' || word === 'FALSE') return operand(word === 'TRUE')
  if (word === 'NOT' || operatorPriority.has(word)) return { kind: 'sign', text: word }
  return { kind: 'name', text }
}
