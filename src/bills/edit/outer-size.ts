import { textOf } from '@/core/json'
import type { FieldChange, RecordRowModel } from '@/forms/record-row/record-row-model'
import type { FieldRules } from '@/formulas/field-rules'

const measures = ['outerlength', 'outerwidth', 'outerheight']

/** The size of a carton as one text, such as "60*40*35", and its three measures follow each other. */
export const outerSizeRules: FieldRules = {
  ...Object.fromEntries(measures.map((name) => [name, { run: joinMeasures }])),
  outersize: { run: splitSize },
}

/** Those whose size is being written by a rule. */
const written = new WeakSet<RecordRowModel>()

function joinMeasures({ field: { row } }: FieldChange) {
  const parts = measures.map((name) => textOf(row.findFormField(name)?.value) || '0')
  write(row, { outersize: parts.join('*') })
}

/** What the text doesn't tell stays. */
function splitSize({ field: { row, value } }: FieldChange) {
  const parts = (textOf(value) || '0*0*0').split('*')
  const told = measures.slice(0, parts.length)
  write(row, Object.fromEntries(told.map((name, index) => [name, Number(parts[index]) || 0])))
}

function write(row: RecordRowModel, values: Record<string, unknown>) {
  if (written.has(row)) return
  written.add(row)
  for (const [name, value] of Object.entries(values)) {
    row.findFormField(name)?.setFormFieldValue(value)
  }
  written.delete(row)
}
