/*
 * Puts serial numbers into a record that is being saved, and refuses a main number that is empty
 * or taken. issueNumbers changes the head in place, column by column, and checks the module's
 * numberField last, when its asterisks have been replaced. nextNumber knows nothing of records, so
 * it also serves rows that bring their own set of numbers.
 */
import { Refusal } from '../calls.ts'
import type { Field } from '../data/forms/form.ts'
import type { Row } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'

/** Gives out the numbers that are asked for, and sees to it that no record has the number of another one. */
export function issueNumbers(records: ModuleRecords, head: Row, fields: Field[]) {
  for (const { name, definition } of fields.filter((field) => field.definition.data_type === 15)) {
    const column = name.toLowerCase()
    // For a column goodscode this is __goodscode, or _goodscode if the field is custom. It only
    // asks for a number and is deleted below, so that it is not stored.
    const companion = `${definition.is_custom ? '_' : '__'}${column}`
    if (head[companion])
      head[column] = nextNumber(`${head[column]}`, numbersOf(records, head, column))
    delete head[companion]
  }
  checkNumber(records, head)
}

/** Those that other records have. */
const numbersOf = (records: ModuleRecords, head: Row, column: string) =>
  new Set(
    records.all
      .filter((row) => records.idOf(row) !== records.idOf(head))
      .map((row) => `${row[column]}`),
  )

/** With the next serial number in place of the asterisks. */
export function nextNumber(wanted: string, numbers: Set<string>): string {
  const [stars] = wanted.match(/\*+/) ?? []
  if (!stars) return wanted
  const [before = '', after = ''] = wanted.split(stars)
  // Counting starts at 1 each time, so gaps are filled: for AB-*** with AB-001 and AB-003 taken,
  // the result is AB-002. The stars give a least width: 1000 follows 999.
  let serial = 0
  let number = ''
  do {
    serial += 1
    number = `${before}${`${serial}`.padStart(stars.length, '0')}${after}`
  } while (numbers.has(number))
  return number
}

function checkNumber(records: ModuleRecords, head: Row) {
  const { numberField } = records.module
  const number = `${head[numberField] ?? ''}`
  if (number.includes('*')) {
    throw new Refusal(400, {
      zh: `缺少编号规则 __${numberField}`,
      en: `The rule for the number is missing: __${numberField}`,
    })
  }
  // The record's own stored number is not in the set, so saving it unchanged passes.
  if (number && !numbersOf(records, head, numberField).has(number)) return
  throw new Refusal(
    409,
    number
      ? { zh: `编号 ${number} 已存在`, en: `The number ${number} exists already` }
      : { zh: `请填写编号（${numberField}）`, en: `Please fill in the number (${numberField})` },
    {},
  )
}
