import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import type { Bill } from '../../model/bill'
import type { SumConditionField } from './summary-rows'

/** A way to put goods together. */
export interface SumScheme {
  scheme_name: string
  /** What they must have in common. */
  fields: readonly string[]
  isDefault: boolean
}

/** How the company has the goods of such bills summed up. `timeout`: in milliseconds. */
export async function loadSumConditions(
  { model, session }: Bill,
  options: { signal?: AbortSignal | undefined; timeout?: number } = {},
) {
  const data = { module_id: model.module.module_id }
  const answer = await session.loadData('common/sum-condition', { data, ...options })
  return {
    schemes: listMaps(answer?.scheme).map(parseSumScheme),
    fields: listMaps(answer?.fields).map(parseSumField),
  }
}

const parseSumScheme = ({ scheme_name, fields, is_default }: JsonMap): SumScheme => ({
  scheme_name: textOf(scheme_name),
  fields: textOf(fields).split(',').filter(Boolean),
  isDefault: isTrue(is_default),
})

const parseSumField = (field: JsonMap): SumConditionField => ({
  to_field_name: textOf(field.to_field_name).toLowerCase(),
  from_field_name: textOf(field.from_field_name).toLowerCase(),
  is_sum: isTrue(field.is_sum),
  is_update: isTrue(field.is_update),
})
