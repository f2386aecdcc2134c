/*
 * Defines the task bill: its rights, approval steps, follow-on bills, head and goods. The task
 * type on the head is the main thread between them. It is the default for a goods row with an
 * empty type, passTaskTypeOn writes it over the rows when the head's rule runs, and tellTaskType
 * fills in the old and new type on stored rows. Taking over a contract goes through
 * feedFromContract, which picks the import by the kind of goods.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf } from '@/core/json'
import { defineModule } from '@/bills/definition'
import { kindOf } from '@/bills/model/record-kinds'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldRule } from '@/bills/model/field-rule'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { contractRules, followContracts } from '../common/contracts'
import { offersOfTasks } from '../common/new-bill'
import { goodsPart } from '../common/parts'
import {
  contactPhone,
  currentTime,
  draftFields,
  lockLinkedProduct,
  operatorFields,
  unitOfDictionary,
} from '../common/trade-rules'
import { followOns } from './follow-ons'

/** What is to be done with the goods: all of them take it over, and keep what the server has known of them. */
const passTaskTypeOn: FieldRule = {
  run({ field }, { bill }) {
    // An empty or non-numeric type becomes 0, and that 0 is written to every row too.
    const type = Number(textOf(field.value)) || 0
    for (const row of bill.goods?.table.rows.values() ?? []) {
      const own = row.findFormField('tasktype')
      // The old type comes from loadedValue, not from the value about to be replaced, so it
      // doesn't pick up a type chosen in between.
      row.findFormField('oldtasktype')?.setFormFieldValue(own?.loadedValue)
      own?.setFormFieldValue(type)
    }
  },
}

/** The server compares what is to be done with stored goods and what was: it hears of both whenever they are saved. */
const tellTaskType: EditRules['follow'] = (goods, { bill }) => {
  const typeIn = (row?: RecordRowModel) => row?.findFormField('tasktype')?.loadedValue
  // Goods can have a type of their own. 0 is none.
  const type = Number(typeIn(goods)) || typeIn(bill.head)
  // New goods have no stored type to compare, and without a type on row or head there is nothing
  // to tell.
  if (goods.isNew || type === undefined) return
  for (const name of ['oldtasktype', 'tasktype']) {
    const field = goods.findFormField(name)
    // Assigned fields keep their value. If neither is assigned, both get the same number, which
    // reads as no change.
    if (!field?.assigned) field?.setFieldValue(Number(type) || 0)
  }
}

/** The parts of a contract are planned: a task for them takes what the plan has left. */
const feedFromContract: EditRules['feed'] = async (importKind, contractId, { bill }) => {
  // This import is swapped for its counterpart before the kind of goods is looked at, so no plan
  // is loaded for it.
  if (importKind === 180183) return { importKind: 180184 }
  const goods = kindOf(bill.model.module, bill.head?.data ?? {})?.name
  // An unknown kind, as with a missing head, is imported like a product.
  if (goods !== 'accessory') return { importKind: goods === 'material' ? 180105 : 180101 }
  const data = { contract_id: Number(contractId) || 0 }
  const plan = await bill.session.loadDataList('common/contract-parts-plan', { data })
  // The ids of the plan's rows stand in for the contract's id; an empty plan gives an empty list.
  return { importKind: 180103, ids: plan.map(({ id }) => textOf(id)) }
}

/**
 * The catalogue entry is spread first, so a key set below wins over the same key in it.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.task),
  module_name: 'task',
  fields: {
    bill_no: 'taskno',
    op_name: 'opcodename',
    kind: 'producttype',
    change_count: 'chtimes',
  },
  rights: {
    edit: 180101,
    edit_audited: 180109,
    edit_unaudited: 180121,
    delete: 180131,
    garbage: 180132,
    return_draft: 180130,
  },
  approval: [
    ['aotReferAudit', 180101, undefined, '0'],
    ['aotReferAudit', 180116, undefined, '1'],
    ['aotReferAudit', 180117, undefined, '2'],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 180113],
    ['aotFinish', 180112],
    ['aotNoPass', 180102],
    ['aotBreak', 180103],
    ['aotBreakToExec', 180103],
  ],
  // Each producttype has its own numbering rule, three higher: '2' gives 5, while empty or '0'
  // gives 3.
  numbers: ({ producttype }) => ({ rule: (Number(producttype) || 0) + 3 }),
  followOns,
  change: { title: 'purchase.change_request', right: 180123 },
  report: { right: 180105 },
  tasks: {
    route: '/task/my_task',
    actionsFor: offersOfTasks(moduleIds.task, {}, [
      {
        title: 'sale.finished_task',
        kind: 'product',
        onlyFor: 1,
        right: 180101,
        // Both offers use the same import, so only kind, onlyFor and right tell them apart.
        importFor: () => 180104,
      },
      {
        title: 'sale.accessory_task',
        kind: 'accessory',
        onlyFor: 2,
        right: 180116,
        importFor: () => 180104,
      },
    ]),
  },
  formulaKey: '{frmTaskEdit.FTTable1}',
  head: {
    fields: {
      opcode: operatorFields.opcode ?? {},
      opcodename: operatorFields.opname ?? {},
      custname: {
        definition: { control_string: '' },
        linkedField: 'custid',
        importDetailId: 18011001,
      },
      producttype: { readOnly: true, valueIfEmpty: 0 },
      taskexecopcode: { definition: { editorType: 'etDictMulti' } },
    },
    presets: {
      ...draftFields,
      tasktype: { valueIfEmpty: 3 },
      orderdate: { valueIfEmpty: currentTime },
      boxid: { value: -1 },
    },
    rules: {
      ...contactPhone('telno'),
      custid: { importScheme: 180110 },
      tasktype: passTaskTypeOn,
      ...contractRules,
    },
    follow: followContracts,
    feed: feedFromContract,
  },
  blocks: {
    product: goodsPart({
      masterKey: 'taskid',
      goods: { pictures: 180102 },
      formulaKey: '{frmTaskProductInfoWrite.FtWriteProduct}',
      rows: {
        fields: unitOfDictionary,
        presets: {
          tasktype: { valueIfEmpty: ({ owner }) => owner?.findFormField('tasktype')?.value },
        },
        locks: [lockLinkedProduct()],
        follow: tellTaskType,
      },
    }),
  },
})
