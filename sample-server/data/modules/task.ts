/*
 * Declares module 1801, the orders that have goods of a contract made, bought or packed. Most of
 * it is one object for billModule, with plannedGoods holding what two of its imports share. The
 * head's values choose the kind of task, and the goods' values copy it into the lines, so both
 * levels tell the same.
 */
import { billModule } from './bill.ts'
import { soldGoods, suppliedBy, type Import } from './imports.ts'
import { toPacking } from './goods.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

/** What a contract still needs a task for. */
const plannedGoods = {
  from: 1700,
  table: 'product',
  goods: soldGoods,
  leftBy: suppliedBy,
  isFeeding: true,
} satisfies Partial<Import>

/**
 * Imports 180101 and 180103 both spread plannedGoods and differ in their kind and in inPlace,
 * which puts toPacking to use for the second. The task list entry opens kind 180104 but waits for
 * the other two, so a changed kind number has to be changed in both lists.
 */
export const task = billModule(1801, {
  caption: { zh: '任务单', en: 'Task order' },
  prefix: 'TK',
  head: `taskno orderdate! custname custid linker telno opcode! opcodename taskexecopcode tasktype! producttype boxid
    contractno deliverydate chtimes remark`,
  words: {
    taskexecopcode: ['执行人', 'Executed by', 'user'],
    tasktype: ['任务类型', 'Kind of task', 'Dict_TaskType'],
    producttype: ['产品类型', 'Product type', 'int', { is_visible: false }],
    boxid: ['任务箱', 'Task box', 'int', { is_visible: false }],
  },
  card: 'taskno, custname, contractno, opcode deliverydate',
  columns: 'taskno orderdate custname contractno opcode deliverydate',
  overview: 'taskno custname contractno orderdate',
  goods: {
    master: 'taskid',
    fields: 'contractno contractid contractproductid tasktype oldtasktype',
    words: {
      contractproductid: ['合同产品', 'Goods of the contract', 'int', { is_visible: false }],
      tasktype: ['任务类型', 'Kind of task', 'Dict_TaskType'],
      oldtasktype: ['原任务类型', 'Former kind of task', 'int', { is_visible: false }],
    },
    // The number and the kind of task come from the bill, not from the row, and contractproductid
    // keeps the id of the source row, which ties the line to the goods it stems from.
    values: (_row, { contractno, tasktype }, source) => ({
      contractno,
      tasktype,
      contractproductid: source.id,
    }),
  },
  parts: [attachments()],
  settings: {
    tasks: [
      {
        id: 8,
        name: { zh: '待下任务合同', en: 'Contracts to plan' },
        from: 1700,
        kind: 180104,
        right: 180101,
        waitsFor: [180101, 180103],
      },
    ],
    imports: [
      { kind: 180102, from: 501, goods: { price: 'fobprice' } },
      { kind: 180104, from: 1700, leftBy: suppliedBy, isFed: true, menu: '成品任务单' },
      { ...plannedGoods, kind: 180101 },
      { ...plannedGoods, kind: 180103, inPlace: toPacking },
      { kind: 180110, from: 100 },
    ],
  },
  bills: after(1700, { days: 5, packingAfter: 10 }),
  // Only the first row is looked at: a missing or zero productid marks the whole bill as packing,
  // and so does a bill without rows. Ids 7, 15 and 23 get tasktype 1, while 8 gets 3. For other
  // bills the spread of false adds nothing, so the three states are left out of the result.
  values({ id }, [row]) {
    const isOfPacking = !row?.productid
    return {
      // Every fourth one of the others is made, and the rest is bought.
      tasktype: id % 8 === 7 ? 1 : 3,
      producttype: Number(isOfPacking),
      boxid: -1,
      chtimes: 0,
      // The printer delivers within days.
      ...(isOfPacking && { approvestatus: '2', execstatus: '2', status: '0' }),
    }
  },
})
