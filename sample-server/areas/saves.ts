/*
 * Answers, for every bill module, the calls that save one record and those that delete several by
 * id. Each module gets its own ModuleSaves, whose save call first checks rights and then branches
 * on the data: a removal, a mark, an answer to a record, or the record itself. A record goes
 * through a RecordSave, which holds the changed state so that rights and stock are judged on it
 * before it is written and logged. Removals by any path end in discard, which moves a record to
 * the trash and, the second time, out of it.
 */
import type { Account } from '../account.ts'
import { requireUnpaid } from '../bills/approval.ts'
import { modes } from '../bills/edit-fields.ts'
import { logTypes, writeLog } from '../bills/operation-log.ts'
import { mayEdit, refuse, requireRight, seenOwners } from '../bills/rights.ts'
import { goneRecord, RecordSave } from '../bills/save.ts'
import { call, isMap, Refusal, type Area } from '../calls.ts'
import { pathOf, type FormGroup } from '../data/forms/form.ts'
import { customer } from '../data/modules/customer.ts'
import { billModules } from '../data/modules/index.ts'
import { findTaker, moduleOf, type BillModule, type Row } from '../data/modules/module.ts'
import { product } from '../data/modules/product.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { findRecord, requireModule } from './bills.ts'
import { changeCountOf } from './changes.ts'

const removalOfPicture = 5

/** Answers to a record are saved where it is itself: they say whose they are, or what was offered. */
const isAnswer = ({ sub, master = '' }: FormGroup, { fields, ...data }: Row) =>
  sub.some(({ name }) => name in data) || (isMap(fields) && master in fields)

/** What an edit record says of its changes, and what those of the rows below it do. */
function changesIn(edited: unknown): string[] {
  // Lists and maps are walked depth first, so the texts come out in the order of the data: a
  // log_info standing before the product rows is logged before theirs.
  if (Array.isArray(edited)) return edited.flatMap(changesIn)
  if (!isMap(edited)) return []
  return Object.entries(edited).flatMap(([name, value]) => {
    // What stands under `fields` are values to be stored, not edit records, so a column there that
    // is called log_info never reaches the log. The case of the name does not matter; empty or
    // non-text values are dropped.
    if (name.toLowerCase() !== 'log_info') return name === 'fields' ? [] : changesIn(value)
    return typeof value === 'string' && value ? [value] : []
  })
}

/** Who sees a customer only because he is shared changes him if that was granted, too. */
export const mayChange = ({ customerShares }: Store, user: User, module: BillModule, row: Row) =>
  module !== customer ||
  seenOwners(user, module)(row.opcode) ||
  customerShares.lendsEditing(user, row)

/** Saves and deletes the records of a module. */
class ModuleSaves {
  private readonly records
  private readonly products

  constructor(
    private readonly store: Store,
    private readonly module: BillModule,
  ) {
    this.records = store.recordsOf(module)
    this.products = store.recordsOf(product)
  }

  readonly save = call(
    { bill_id: 'integer', data: 'map' },
    ({ body: { bill_id, data }, account: { user } }) => {
      const isRemoval = data.edit_mode === modes.remove
      // Here only the module's rights are asked for, as no row is known yet. discard, mark and
      // saveRecord ask again with the row.
      if (isRemoval) this.requireRemover(user)
      else this.requireEditor(user)
      // An id of 0 or less belongs to a new record, so nothing is looked up for it.
      const known = bill_id > 0 ? findRecord(this.records, user, bill_id) : undefined
      if (isRemoval) return this.remove(user, bill_id, data)
      // Edit modes listed in the module's marks only set fixed fields. A missing edit_mode becomes
      // NaN, finds no mark and falls through to the branches below.
      const mark = this.module.marks?.[Number(data.edit_mode)]
      if (mark) return this.mark(user, known, mark)
      const { answers } = this.module
      if (answers && isAnswer(answers, data)) return this.saveAnswer(answers, user, bill_id, data)
      return this.saveRecord(user, bill_id, data)
    },
  )

  discardAll({ body, account }: { body: { data: number[] }; account: Account }) {
    this.requireRemover(account.user)
    // The ids are handled in turn, and the first refusal ends the loop when those before it have
    // already been discarded.
    for (const id of body.data) this.discard(account.user, id)
    return true
  }

  private remove(user: User, id: number, { fields }: Row) {
    const told = isMap(fields) ? fields : {}
    // An empty or zero value counts as missing, and only the first missing field is named.
    const missing = this.module.removalFields?.find((name) => !told[name])
    if (missing) {
      throw new Refusal(400, { zh: `缺少字段 ${missing}`, en: `The field ${missing} is missing` })
    }
    this.discard(user, id)
    return []
  }

  private mark(user: User, row: Row | undefined, mark: Row) {
    this.requireEditor(user, row)
    // The mark is spread last, so its fields replace the stored ones and all others stay.
    this.records.put({ ...row, ...mark })
    return []
  }

  private saveAnswer(answers: FormGroup, user: User, id: number, data: Row) {
    // An answer's id holds that of its record in front of the last three digits: 12003 belongs to
    // record 12. changeAnswer still gets the whole id.
    const save = new RecordSave(this.records, user, Math.floor(id / 1000), this.products)
    save.changeAnswer(answers, id, data)
    save.write()
    return [{ name: this.module.idField, value: id }]
  }

  private saveRecord(user: User, id: number, data: Row) {
    const { store, module, records } = this
    const save = new RecordSave(records, user, id, this.products)
    // Both checks read the stored row and run before change(), so the status that counts is the
    // stored one and not what the data says.
    if (save.stored) {
      this.requireEditor(user, save.stored)
      this.keepApproved(user, save.stored, data)
    }
    save.change(data)
    // Asked once more of the changed head: a customer whose opcode was changed must still be one
    // that this user may change.
    if (!mayChange(store, user, module, save.head)) {
      throw new Refusal(403, {
        zh: '不能将客户交给您管理范围以外的业务员',
        en: 'You may not give a customer to somebody whom you do not manage',
      })
    }
    const kindIn = (row?: Row) => row?.[module.kinds?.field ?? '']
    // mayEdit is asked about the head only if the record is new or has changed its kind. Going
    // from kind 1 to kind 2 needs the right for 2; staying at 1 was settled by requireEditor.
    const isKept = save.stored && kindIn(save.stored) === kindIn(save.head)
    if (!isKept && !mayEdit(user, module, save.head)) refuse()
    // This has to precede write(): a refusal thrown here leaves the records as they were.
    store.stock.check(records, { before: save.stored, after: save })
    // Also before write(), because noteNumbers reads the old spec rows from the records that the
    // save is about to change.
    if (module === product) this.noteNumbers(save)
    save.write()
    this.savePictures(save.pictures)
    writeLog(store, module, user, {
      bill_id: records.idOf(save.head),
      type: id > 0 ? logTypes.change : logTypes.add,
      log: changesIn(data).join('\r\n'),
    })
    const answered = [module.idField, module.numberField]
    return answered.map((name) => ({ name, value: save.head[name] }))
  }

  /**
   * rowsOf is taken off the save and called on its own, so in RecordSave it must not depend on
   * being called as a method.
   */
  private noteNumbers({ stored, head, rowsOf }: RecordSave) {
    const { numbers } = this.store.stock
    if (stored) numbers.note(stored, this.records.rowsOf('spec', stored))
    numbers.note(head, rowsOf('spec'))
  }

  /** What lies in the trash is removed for good. */
  private discard(user: User, id: number) {
    const { records, module } = this
    const row = findRecord(records, user, id)
    if (!row) throw goneRecord()
    this.requireRemover(user, row)
    const { changedDeleteRight } = module
    if (changedDeleteRight && row[changeCountOf(module)]) requireRight(user, changedDeleteRight)
    const number = row[module.numberField]
    // Where a module knows approval, only the text '0' passes; a row without any approvestatus is
    // refused, too.
    if (module.approvalRights && row.approvestatus !== '0') {
      const text = {
        zh: `${number} 不是草稿，不能删除`,
        en: `${number} is no draft and cannot be deleted`,
      }
      throw new Refusal(409, text, {})
    }
    requireUnpaid(records, row)
    this.requireUntaken(row)
    // The first deletion only sets status '1', on a copy of the row; deleting the same record
    // again removes it. All refusals stand above, so a refused deletion changes nothing.
    if (row.status === '1') records.remove(id)
    else records.put(Object.assign({}, row, { status: '1' }))
    const log = `APP删除: (${number})`
    writeLog(this.store, module, user, { bill_id: id, type: logTypes.remove, log })
  }

  /** Without its notice nobody would know that goods have left: they would be offered once more. */
  private requireUntaken(row: Row) {
    const { records, module, store } = this
    const goods = records.rowsOf('product', row)
    // Ids for which moduleOf finds no module are skipped.
    for (const later of (module.remaining?.later ?? []).flatMap((id) => moduleOf(id) ?? [])) {
      const taker = findTaker(store.recordsOf(later), goods)
      if (!taker) continue
      const [number, other] = [row[module.numberField], taker[later.numberField]]
      const text = {
        zh: `${number} 已被 ${other} 使用，不能删除`,
        en: `${number} is used by ${other} and cannot be deleted`,
      }
      throw new Refusal(409, text, {})
    }
  }

  private requireEditor(user: User, row?: Row) {
    const { module, store } = this
    requireModule(user, module)
    if (mayEdit(user, module) && (!row || mayChange(store, user, module, row))) return
    throw new Refusal(403, {
      zh: `没有编辑${module.main.caption.zh}的权限`,
      en: `You may not change this: ${module.main.caption.en}`,
    })
  }

  /** Files and payments can be added to what is approved; the record itself and its goods hold. */
  private keepApproved(user: User, { approvestatus }: Row, data: Row) {
    const { approvedEditRight } = this.module
    const isApproved = approvestatus === '2' || approvestatus === '3'
    // Goods in the data count as a change even when the record itself is marked unchanged. Data
    // with payments alone passes without the extra right.
    const isChanged = data.edit_mode !== modes.unchanged || 'product' in data
    if (approvedEditRight && isApproved && isChanged) requireRight(user, approvedEditRight)
  }

  private requireRemover(user: User, row?: Row) {
    const { deleteRight } = this.module
    // A module without a delete right of its own lets its editors delete.
    if (deleteRight === undefined) return this.requireEditor(user, row)
    requireModule(user, this.module)
    requireRight(user, deleteRight)
  }

  /** What a bill adds to the pictures of its goods, by the guids of these. */
  private savePictures(entries: Record<string, unknown>[]) {
    const { store } = this
    for (const { edit_mode, fields, _imageid } of entries) {
      const picture: Row = { ...(isMap(fields) && fields), _imageid }
      // Pictures are matched by imageguid: an entry replaces the one with its guid and moves to
      // the end, while a removal only filters it out. The list is assigned anew each time, so
      // later entries see the earlier ones.
      const others = store.goodsPictures.filter(({ imageguid }) => imageguid !== picture.imageguid)
      const productimageid = 1_000_000 + store.goodsPictures.length
      const added = edit_mode === removalOfPicture ? [] : [{ ...picture, productimageid }]
      store.goodsPictures = [...others, ...added]
    }
  }
}

export default (store: Store): Area =>
  Object.fromEntries(
    billModules.flatMap((module) => {
      const saves = new ModuleSaves(store, module)
      // discardAll is a method and would lose `this` when handed to call; save is an arrow
      // function in a field and needs no binding.
      const discardAll = saves.discardAll.bind(saves)
      return [
        [pathOf(module, 'save'), saves.save],
        [`${module.module}/batch-clear`, call({ data: 'integers' }, discardAll)],
        [`${module.module}/batch-delete`, call({ data: 'integers', status: 'text' }, discardAll)],
      ]
    }),
  )
