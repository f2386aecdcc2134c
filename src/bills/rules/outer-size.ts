import { textOf } from '@/core/json'
import { parseNumberText } from '@/forms/fields/numbers'
import type { FieldRule, FieldRules } from '../model/field-rule'

const measures = ['outerlength', 'outerwidth', 'outerheight']

const joinMeasures: FieldRule = {
  isCalculation: true,
  run(_change, { row, fill }) {
    const parts = measures.map((name) => textOf(row.data[name]) || '0')
    fill({ outersize: parts.join('*') })
  },
}

const noSize = '0*0*0'

/** Many write "60x40x35 cm", and Chinese keyboards have a comma of their own. A unit behind a number is no part of it. */
const readSize = (text: string) =>
  text
    .replaceAll('，', '*')
    .normalize('NFKC')
    .split(/[*x×]/i)
    .map((part) => parseNumberText(part.replace(/(?<=\d)\D+$/, '')))

/** What the text doesn't tell stays. */
const splitSize: FieldRule = {
  isCalculation: true,
  run({ field }, { row, fill }) {
    // Who is still typing goes on from the empty input.
    if (!field.value) row.data[field.definition.dataKey] = noSize
    const size = readSize(textOf(field.value))
    const told = measures.slice(0, size.length)
    fill(Object.fromEntries(told.map((name, index) => [name, size[index]])))
  },
}

/** The size of a carton as one text, such as "60*40*35", and its three measures follow each other. */
export const outerSizeRules: FieldRules = {
  ...Object.fromEntries(measures.map((name) => [name, joinMeasures])),
  outersize: splitSize,
}
