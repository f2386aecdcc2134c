/*
 * Answers with the formulas of a module, each with the same fixed switches added, and with the
 * rates of all currencies against the two target currencies, without needing a store.
 */
import { call, type Area } from '../calls.ts'
import { currencies, currencyId } from '../data/currencies.ts'
import { toWireFormulas } from '../data/formulas.ts'

/** The company's own currency, and the one that it reckons in abroad. */
const targets = currencies.filter(({ code }) => ['CNY', 'USD'].includes(code))

/**
 * A rate is divided by that of the target and rounded to six places: 7.2 against 1 gives 7.2, and
 * 1 against 7.2 gives 0.138889.
 */
export default (): Area => ({
  'formula/get': call({ module_id: 'integer', kind_id: 'integer' }, ({ body }) =>
    toWireFormulas(body.module_id, body.kind_id).map((formula) => ({
      ...formula,
      save_verify: false,
      read_only: false,
      stopped: false,
      field_read_only: false,
      final_precision: false,
      auto_exec: true,
      copy_exec: false,
      remark: '',
    })),
  ),

  'common/change-rate': call({}, () =>
    targets.flatMap((target) =>
      currencies.map(({ code, name, rate }, index) => ({
        currencyid: currencyId(code),
        emoneyname: code,
        edescription: name.en,
        changecurrencyid: currencyId(target.code),
        changeemoneyname: target.code,
        exchangerate: Number((rate / target.rate).toFixed(6)),
        sortid: index + 1,
        status: '1',
      })),
    ),
  ),
})
