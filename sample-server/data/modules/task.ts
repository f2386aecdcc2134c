import { billModule } from './bill.ts'
import type { Import } from './imports.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

/** What a contract still needs a task for. */
const plannedGoods = {
  from: 1700,
  table: 'product',
  leftBy: [1801],
  isFeeding: true,
} satisfies Partial<Import>

export const task = billModule(1801, {
  caption: { zh: '任务单', en: 'Task order' },
  prefix: 'TK',
  head: `taskno orderdate! custname custid linker telno opcode! opcodename taskexecopcode tasktype! producttype boxid
    contractno deliverydate chtimes remark`,
  words: {
    taskexecopcode: ['执行人', 'Executed by', 'user'],
    tasktype: ['任务类型', 'Kind of task', 'Dict_TaskType'],
    producttype: ['产品类型', 'Kind of goods', 'int', { is_visible: false }],
    boxid: ['任务箱', 'Task box', 'int', { is_visible: false }],
  },
  card: 'taskno, custname, contractno, opcode deliverydate',
  columns: 'taskno orderdate custname contractno opcode deliverydate',
  overview: 'taskno custname contractno orderdate',
  goods: {
    master: 'taskid',
    fields: 'contractno contractproductid tasktype oldtasktype',
    words: {
      contractproductid: ['合同产品', 'Goods of the contract', 'int', { is_visible: false }],
      tasktype: ['任务类型', 'Kind of task', 'Dict_TaskType'],
      oldtasktype: ['原任务类型', 'Former kind of task', 'int', { is_visible: false }],
    },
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
      },
    ],
    imports: [
      { kind: 180102, from: 501, goods: { price: 'fobprice' } },
      { kind: 180104, from: 1700, leftBy: [1801], isFed: true, menu: '成品任务单' },
      { ...plannedGoods, kind: 180101 },
      { ...plannedGoods, kind: 180103, ofPacking: true },
      { kind: 180110, from: 100 },
    ],
  },
  bills: after(1700, { days: 5 }),
  // Every fourth one is made, the others are bought.
  values: ({ id, isStory }) => ({
    tasktype: id % 4 || isStory ? 3 : 1,
    producttype: 0,
    boxid: -1,
    chtimes: 0,
  }),
})
