import { mayEdit, refuse, requireRight, seenOwners } from '../bills/rights.ts'
import { firstChange } from '../bills/history.ts'
import type { ModuleRecords } from '../bills/records.ts'
import { goneRecord, RecordSave } from '../bills/save.ts'
import { call, isMap, malformedField, Refusal, type Area } from '../calls.ts'
import { pathOf, type FormGroup } from '../data/forms/form.ts'
import { groupsOf } from '../data/forms/index.ts'
import { customer } from '../data/modules/customer.ts'
import { billModules } from '../data/modules/index.ts'
import {
  customTable,
  directoryTable,
  fileTable,
  type BillModule,
  type Row,
} from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { findModule, findRecord, requireModule, rowsBelow } from './bills.ts'

const removal = 3
const removalOfPicture = 5
const logTypes = { add: 2, change: 4, remove: 6 }

/** Answers to a record are saved where it is itself: they say whose they are, or what was offered. */
const isAnswer = ({ sub, master = '' }: FormGroup, { fields, ...data }: Row) =>
  sub.some(({ name }) => name in data) || (isMap(fields) && master in fields)

/** Who sees a customer only because he is shared changes him if that was granted, too. */
export const mayChange = ({ customerShares }: Store, user: User, module: BillModule, row: Row) =>
  module !== customer ||
  seenOwners(user, module)(row.opcode) ||
  customerShares.lendsEditing(user, row)

export default (store: Store): Area => {
  const rowsOf = (
    { user }: Account,
    { module_id, bill_id }: { module_id: number; bill_id: number },
    table: string,
  ) => rowsBelow(store.recordsOf(findModule(module_id)), user, table, bill_id)

  const area: Area = {
    'log/main': call({}, () =>
      billModules.flatMap(({ moduleId, main, numberField }) =>
        groupsOf(main).flatMap(({ structure, caption }) =>
          structure.log_kind
            ? {
                module_id: moduleId,
                log_kind: structure.log_kind,
                func_id: structure.func_id,
                log_name: caption.zh,
                log_field_name: structure === main.structure ? numberField : 'goodscode,specno',
                key_field_name: 'id',
                master_field_name: '',
                is_log: '1',
                property_table: '',
              }
            : [],
        ),
      ),
    ),

    'log/operation-log': call(
      { kind: 'integer', bill_id: 'integer', func_id: 'integer', op_code: 'text' },
      ({ body, account: { user } }) => {
        const module = billModules.find(({ main }) => main.structure.log_kind === body.kind)
        if (body.op_code !== `'${user.code}'`) {
          throw malformedField('op_code', { zh: '单引号中的本人代码', en: "your code in '...'" })
        }
        const row = module && findRecord(store.recordsOf(module), user, body.bill_id)
        const kept = store.operationLog
          .filter(({ kind, bill_id }) => kind === body.kind && bill_id === body.bill_id)
          .toReversed()
        const isNew = kept.some(({ type }) => type === logTypes.add)
        return row && !isNew ? [...kept, firstChange(module, body.bill_id, row)] : kept
      },
    ),

    'customize/data': call(
      { module_id: 'integer', track_id: 'integer', bill_id: 'integer', id: 'integer' },
      ({ body, account }) => rowsOf(account, body, customTable(body.id)),
    ),

    'customize/attachment': call(
      {
        module_id: 'integer',
        catalog_id: 'integer',
        bill_id: 'integer',
        file_type: 'integer',
        is_third: 'flag',
      },
      ({ body, account }) =>
        rowsOf(account, body, fileTable(body.catalog_id))
          .filter(({ type }) => type === body.file_type)
          .map((file) => ({ ...file, ...store.addressesOf(file.guid) })),
    ),

    'customize/directory': call(
      { module_id: 'integer', catalog_id: 'integer', bill_id: 'integer', rec_guid: 'text?' },
      ({ body, account }) =>
        rowsOf(account, body, directoryTable(body.catalog_id)).filter(
          ({ recguid }) => !body.rec_guid || recguid === body.rec_guid,
        ),
    ),
  }

  const log = (records: ModuleRecords, user: User, id: number, type: number, text: unknown) =>
    store.operationLog.push({
      id: store.operationLog.length + 1,
      kind: Number(records.module.main.structure.log_kind),
      bill_id: id,
      type,
      log: typeof text === 'string' ? text : '',
      op_name: user.name,
      update_time: formatDateTime(Date.now()),
    })

  /** What a bill adds to the pictures of its goods, by the guids of these. */
  const savePictures = (entries: Record<string, unknown>[]) => {
    for (const { edit_mode, fields } of entries) {
      const picture = isMap(fields) ? fields : {}
      const others = store.goodsPictures.filter(({ imageguid }) => imageguid !== picture.imageguid)
      const productimageid = 1_000_000 + store.goodsPictures.length
      const added = edit_mode === removalOfPicture ? [] : [{ ...picture, productimageid }]
      store.goodsPictures = [...others, ...added]
    }
  }

  for (const module of billModules) {
    const records = store.recordsOf(module)
    const requireEditor = (user: User, row?: Row) => {
      requireModule(user, module)
      if (mayEdit(user, module) && (!row || mayChange(store, user, module, row))) return
      throw new Refusal(403, {
        zh: `没有编辑${module.main.caption.zh}的权限`,
        en: `You may not change this: ${module.main.caption.en}`,
      })
    }

    const requireRemover = (user: User, row?: Row) => {
      const { deleteRight } = module
      if (deleteRight === undefined) return requireEditor(user, row)
      requireModule(user, module)
      if (deleteRight) requireRight(user, deleteRight)
    }

    /** What lies in the trash is removed for good. */
    const discard = (user: User, id: number) => {
      const row = findRecord(records, user, id)
      if (!row) throw goneRecord()
      requireRemover(user, row)
      if (module.approvalRights && row.approvestatus !== '0') {
        throw new Refusal(
          409,
          {
            zh: `${row[module.numberField]} 不是草稿，不能删除`,
            en: `${row[module.numberField]} is no draft and cannot be deleted`,
          },
          {},
        )
      }
      if (row.status === '1') records.remove(id)
      else records.put(Object.assign({}, row, { status: '1' }))
      log(records, user, id, logTypes.remove, `APP删除: (${row[module.numberField]})`)
    }

    area[pathOf(module, 'save')] = call(
      { bill_id: 'integer', data: 'map' },
      ({ body: { bill_id, data }, account: { user } }) => {
        const isRemoval = data.edit_mode === removal
        if (isRemoval) requireRemover(user)
        else requireEditor(user)
        if (bill_id > 0) findRecord(records, user, bill_id)
        if (isRemoval) {
          const told = isMap(data.fields) ? data.fields : {}
          const missing = module.removalFields?.find((name) => !told[name])
          if (missing) {
            throw new Refusal(400, {
              zh: `缺少字段 ${missing}`,
              en: `The field ${missing} is missing`,
            })
          }
          discard(user, bill_id)
          return []
        }
        const mark = module.marks?.[Number(data.edit_mode)]
        if (mark) {
          const row = findRecord(records, user, bill_id)
          requireEditor(user, row)
          records.put({ ...row, ...mark })
          return []
        }
        if (module.answers && isAnswer(module.answers, data)) {
          const save = new RecordSave(records, user, Math.floor(bill_id / 1000))
          save.changeAnswer(module.answers, bill_id, data)
          save.write()
          return [{ name: module.idField, value: bill_id }]
        }
        const save = new RecordSave(records, user, bill_id)
        if (save.stored) requireEditor(user, save.stored)
        save.change(data)
        requireEditor(user, save.head)
        const kindIn = (row?: Row) => row?.[module.kinds?.field ?? '']
        const isKept = save.stored && kindIn(save.stored) === kindIn(save.head)
        if (!isKept && !mayEdit(user, module, save.head)) refuse()
        store.stock.check(records, save)
        save.write()
        savePictures(save.pictures)
        log(
          records,
          user,
          records.idOf(save.head),
          bill_id > 0 ? logTypes.change : logTypes.add,
          data.log_info,
        )
        const answered = [module.idField, module.numberField]
        return answered.map((name) => ({ name, value: save.head[name] }))
      },
    )

    const discardAll = ({ body, account }: { body: { data: number[] }; account: Account }) => {
      requireRemover(account.user)
      for (const id of body.data) discard(account.user, id)
      return true
    }
    area[`${module.module}/batch-clear`] = call({ data: 'integers' }, discardAll)
    area[`${module.module}/batch-delete`] = call({ data: 'integers', status: 'text' }, discardAll)
  }
  return area
}
