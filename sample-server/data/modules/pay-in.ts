/*
 * Defines the receipts that follow a settlement, and derives from their status how far the money
 * has been claimed. stageOf reads the two status fields and claimOf refines the middle stage. The
 * boxes, the detail tables and forUser build on these two, so they agree about a receipt. The
 * stage is worked out anew from the row each time, so a change of status is enough to move a
 * receipt to another box.
 */
import type { Row } from '../forms/form.ts'
import type { OwnWords } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { round } from './goods.ts'
import type { Box } from './module.ts'
import { attachments, table } from './parts.ts'
import { after } from './sample-bills.ts'
import { settlement } from './settlement.ts'

const registered = '1'
const beingClaimed = '2'
const confirmed = '3'
const finished = '4'

/** How far money is that is being claimed, by the numbers of the boxes. */
const claims = { open: 2, unconfirmed: 6, partlyClaimed: 7, partlyConfirmed: 8 }

/** Nobody approves money that has come in. */
function stageOf({ approvestatus, execstatus }: Row) {
  if (approvestatus === '0') return registered
  if (approvestatus === '1') return beingClaimed
  // Whatever is neither '0' nor '1' gets here, a missing approvestatus too.
  return execstatus === '1' ? confirmed : finished
}

/**
 * Spreads receipts over the four claims by id, in the order in which claims lists them: 5 % 4 is
 * 1, which gives 6, unconfirmed. Other stages give 0, a value that no claim box has.
 */
const claimOf = (row: Row) =>
  stageOf(row) === beingClaimed ? (Object.values(claims)[Number(row.id) % 4] ?? 0) : 0

const stageBox = (id: number, zh: string, en: string, stage: string): Box => ({
  id,
  type: 'custom',
  name: { zh, en },
  holds: (row) => stageOf(row) === stage,
})

const claimBox = (id: number, zh: string, en: string, value: number): Box => ({
  id,
  type: 'custom',
  name: { zh, en },
  value,
  holds: (row) => claimOf(row) === value,
})

/**
 * A receipt of 1000 with id 6 that is being claimed has 6 % 4 = 2, so it is partly claimed and
 * yields 500.
 */
const claimedAmount = (bill: Row) => {
  // Claims that aren't listed count in full: unconfirmed and partlyConfirmed money has been
  // claimed already. The key 0 is for the stages after claiming.
  const part: Record<number, number> = { 0: 1, [claims.open]: 0, [claims.partlyClaimed]: 0.5 }
  // Registered needs a test of its own: claimOf gives 0 for it as it does for confirmed, and part
  // would then count it in full.
  const isClaimed = stageOf(bill) !== registered
  return isClaimed ? round(Number(bill.shouhuimoney) * (part[claimOf(bill)] ?? 1), 2) : 0
}

const amount = (zh: string, en: string): OwnWords => ({ amount: [zh, en, 'decimal'] })

const claimed = table('detail', {
  caption: { zh: '认领明细', en: 'Claims' },
  form: 31,
  master: 'billid',
  fields: 'opcode opname amount remark',
  words: amount('认领金额', 'Claimed'),
  rows(bill) {
    const sum = claimedAmount(bill)
    return sum ? [{ opcode: bill.opcode, opname: bill.opname, amount: sum, remark: '' }] : []
  },
})

const apportioned = table('apportiondetail', {
  caption: { zh: '分摊明细', en: 'Contracts paid' },
  form: 41,
  master: 'billid',
  path: 'payIn/apportion-detail',
  fields: 'contractno custcontractno amount remark',
  words: amount('分摊金额', 'Amount'),
  // Nothing is divided until the claims are confirmed; then the whole receipt goes to its one
  // contract.
  rows: (bill) =>
    [confirmed, finished].includes(stageOf(bill))
      ? [
          {
            contractno: bill.contractno,
            custcontractno: bill.custcontractno,
            amount: bill.shouhuimoney,
            remark: '',
          },
        ]
      : [],
})

/** They pay all of it, and get their commission afterwards. */
function paidFor(settled: Row) {
  // The first row of the cost table has the amount and the commission apart. Adding them gives
  // what arrives at first: 950 + 50 = 1000.
  const { contractamt, commamt } = settlement.tables.cost?.(settled)[0] ?? {}
  return round(Number(contractamt) + Number(commamt), 2)
}

/** Customers pay what has been settled. */
export const payIn = billModule(3201, {
  caption: { zh: '收款', en: 'Receipt' },
  prefix: 'RC',
  head: `bankslipno occurdate! custname! custid contractno custcontractno opcode! opname moneykind! exchangerate
    shouhuimoney bankname remark`,
  words: {
    occurdate: ['收款日期', 'Received on'],
    bankname: ['收款银行', 'Bank'],
    opcode: ['制单人', 'Made by'],
    shouhuimoney: ['收汇金额', 'Amount received', 'decimal', { is_readonly: true }],
    slipstatus: ['水单状态', 'Stage', 'text', { is_visible: false }],
  },
  card: 'bankslipno, custname, shouhuimoney, opcode occurdate',
  columns:
    'bankslipno custname shouhuimoney moneykind occurdate opcode contractno bankname createtime',
  overview: 'bankslipno custname shouhuimoney moneykind occurdate',
  quick: 'bankslipno custname shouhuimoney',
  search: 'bankslipno custname contractno shouhuimoney opcode occurdate',
  parts: [claimed, apportioned, attachments()],
  settings: {
    isShared: true,
    approvalType: 0,
    boxes: [
      { id: 10, type: 'operator', name: { zh: '全部收款', en: 'All receipts' } },
      stageBox(20, '已登记', 'Registered', registered),
      claimBox(21, '待认领', 'To be claimed', claims.open),
      claimBox(22, '部分认领', 'Partly claimed', claims.partlyClaimed),
      claimBox(23, '待确认', 'To be confirmed', claims.unconfirmed),
      claimBox(24, '部分确认', 'Partly confirmed', claims.partlyConfirmed),
      stageBox(25, '已确认', 'Confirmed', confirmed),
      stageBox(26, '已完成', 'Completed', finished),
      { id: 16, type: 'trash', name: { zh: '垃圾箱', en: 'Trash' }, forEditors: true },
    ],
    // The boxes and tables need the row as it was before this: with both statuses undefined,
    // stageOf would answer finished. slipstatus carries the stage instead.
    forUser: (row) => ({
      slipstatus: stageOf(row),
      ___boxvalue_field: claimOf(row),
      approvestatus: undefined,
      execstatus: undefined,
    }),
  },
  bills: after(3102, { days: 15 }),
  values: ({ source }) => ({ shouhuimoney: paidFor(source), bankname: '甬江银行' }),
})
