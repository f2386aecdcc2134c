import { Refusal } from '../calls.ts'
import type { Row } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'

/** Puts the next serial number in place of the asterisks, and sees to it that no number comes twice. */
export function issueNumber(records: ModuleRecords, head: Row) {
  const { numberField } = records.module
  const companion = `__${numberField}`
  const allocation = head[companion]
  delete head[companion]
  const wanted = `${head[numberField] ?? ''}`
  const [stars] = wanted.match(/\*+/) ?? []
  const numbers = new Set(
    records.all
      .filter((row) => records.idOf(row) !== records.idOf(head))
      .map((row) => `${row[numberField]}`),
  )
  if (!stars) {
    if (wanted && !numbers.has(wanted)) return
    throw new Refusal(
      409,
      wanted
        ? { zh: `编号 ${wanted} 已存在`, en: `The number ${wanted} exists already` }
        : { zh: `请填写编号（${numberField}）`, en: `Please fill in the number (${numberField})` },
      {},
    )
  }
  if (!allocation) {
    throw new Refusal(400, {
      zh: `缺少编号规则 ${companion}`,
      en: `The rule for the number is missing: ${companion}`,
    })
  }
  const [before = '', after = ''] = wanted.split(stars)
  let serial = 0
  let number = ''
  do {
    serial += 1
    number = `${before}${`${serial}`.padStart(stars.length, '0')}${after}`
  } while (numbers.has(number))
  head[numberField] = number
}
