import type { FieldRules } from '@/bills/model/field-rule'

/** Bills name all purchases and production orders that their goods come from. The goods need not say it themselves. */
export const orderRules: FieldRules = {
  stockno: { listsNumbers: true },
  produceno: { listsNumbers: true },
}
