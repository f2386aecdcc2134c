import { isTrue, textOf, type JsonMap } from '@/core/json'

/** A formula as the server keeps it. */
export interface FormulaDefinition {
  /** The field that it fills, as other formulas name it. */
  targetReference: string
  /** Whether it belongs to a detail table; the fields of the head may come without one. */
  hasTable: boolean
  /** What the client can evaluate; empty for a formula that is the server's to run. */
  text: string
}

export function parseFormulaDefinition(row: JsonMap): FormulaDefinition {
  const [form, table, field] = [row.form_name, row.table_name, row.field_name].map(textOf)
  // Such a formula checks the bill when it is saved, which the server does.
  const onlyChecks = isTrue(row.save_verify) && !isTrue(row.read_only)
  return {
    targetReference: `{${form}.${table}}.[${field}]`,
    hasTable: !!table,
    text: onlyChecks ? '' : prepareFormula(textOf(row.expression)),
  }
}

/** These need the server's database. */
const serverFunctions = /GetSQLResult|GetDictValueEx|CostSplit/i

/** Turns what is written for the server's own language into the client's. */
function prepareFormula(expression: string): string {
  const lines = expression.split('\r\n').filter((line) => !line.startsWith('//'))
  const text = lines.join('\r\n').replaceAll('\u3000', ' ').trim()
  if (serverFunctions.test(text)) return ''
  return splitIdioms.reduce((result, { sql, part }) => {
    const replacement = `IIF(SPLIT($1,'*',3)='',0,0+SPLIT($1,'*',${part}))`
    return result.replace(sql, replacement)
  }, text)
}

/** How the server's database takes a text such as "12*30*45" apart, T being the text. */
const splitIdioms = [
  "cast(substring(T,1,charindex('*',T)-1) as decimal(16,4))",
  "cast(substring(T,charindex('*',T)+1,charindex('*',T,charindex('*',T)+1)-charindex('*',T)-1) as decimal(16,4))",
  "cast(substring(T,charindex('*',T,charindex('*',T)+1)+1,len(T)-charindex('*',T,charindex('*',T)+1)) as decimal(16,4))",
].map((idiom, index) => {
  const [start = '', ...rest] = idiom.replaceAll(/[()*+]/g, String.raw`\$&`).split('T')
  const sql = new RegExp(`${start}('[^']*'|\\{[^{\\]]*\\])${rest.join(String.raw`\1`)}`, 'gi')
  return { sql, part: index + 1 }
})
