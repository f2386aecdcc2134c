/*
 * Answers which kinds of records have a log, and what has happened to one record. The kinds are
 * worked out once, when the module is loaded, from the structures of the bill modules. The history
 * of a record is read from the store at each call, and ends with an entry made from the record
 * itself if its adding was never logged. Both calls go by the same log_kind, which ties a log
 * entry to its module.
 */
import { firstChange } from '../bills/history.ts'
import { call, malformedField, type Area } from '../calls.ts'
import { columnsOf, type Form } from '../data/forms/form.ts'
import { groupsOf } from '../data/forms/index.ts'
import { billModules } from '../data/modules/index.ts'
import type { Store } from '../store.ts'
import { logTypes } from '../bills/operation-log.ts'
import { findRecord } from './bills.ts'

/**
 * Gives those of the two columns that occur in at least one of the forms, in this fixed order:
 * 'goodscode,specno' for both, 'specno' for the second alone, and an empty text for neither.
 */
const namesOfGoods = (forms: Form[]) =>
  ['goodscode', 'specno']
    .filter((name) => forms.some(({ fields }) => columnsOf(fields).includes(name)))
    .join(',')

/** What a change of each kind of record is called in the log. */
const logKinds = billModules.flatMap(({ moduleId, main, numberField }) =>
  groupsOf(main).flatMap(({ structure, caption, forms }) =>
    structure.log_kind
      ? {
          module_id: moduleId,
          log_kind: structure.log_kind,
          func_id: structure.func_id,
          log_name: caption.zh,
          log_field_name: structure === main.structure ? numberField : namesOfGoods(forms),
          key_field_name: 'id',
          master_field_name: '',
          is_log: '1',
          property_table: '',
        }
      : [],
  ),
)

export default (store: Store): Area => ({
  'log/main': call({}, () => logKinds),

  'log/operation-log': call(
    { kind: 'integer', bill_id: 'integer', func_id: 'integer', op_code: 'text' },
    ({ body, account: { user } }) => {
      const module = billModules.find(({ main }) => main.structure.log_kind === body.kind)
      // The code must arrive with its quotes: a user with the code A1 has to send 'A1', quotes
      // included, and A1 alone is refused.
      if (body.op_code !== `'${user.code}'`) {
        throw malformedField('op_code', { zh: '单引号中的本人代码', en: "your code in '...'" })
      }
      const row = module && findRecord(store.recordsOf(module), user, body.bill_id)
      const kept = store.operationLog
        .filter(({ kind, bill_id }) => kind === body.kind && bill_id === body.bill_id)
        .toReversed()
      const isNew = kept.some(({ type }) => type === logTypes.add)
      // The entry made by firstChange goes last because the list has just been turned round. It is
      // left out when an entry of the type add is there, which would tell the same thing twice.
      return row && !isNew ? [...kept, firstChange(module, body.bill_id, row)] : kept
    },
  ),
})
