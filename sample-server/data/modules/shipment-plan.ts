/*
 * Defines module 3000, which takes its goods from contracts and passes each row through
 * contractOf. Its sample bills follow from module 1700.
 */
import { billModule } from './bill.ts'
import { same } from './imports.ts'
import { attachments, costs, fees, income, sums } from './parts.ts'
import { after } from './sample-bills.ts'
import { booking, contractOf, contractWords, shippedGoods } from './shipping.ts'

/**
 * A contract needs to be approved and at least 20 days old to have a plan; those older than 100
 * days are skipped, except the story contract, whose plan is dated about 100 days ago. In the
 * first import, kind follows the spread so that it holds whatever shippedGoods contains.
 */
export const shipmentPlan = billModule(3000, {
  caption: { zh: '出运计划', en: 'Shipment plan' },
  prefix: 'SP',
  head: `carryinvoiceno carrydate! custname! custid! linker linkemail SaleContractNo CustContractNo opcode! opname
    moneykind! exchangerate usdrate deliverydate remark`,
  card: 'carryinvoiceno, custname, salecontractno, opcode carrydate',
  columns: 'carryinvoiceno custname salecontractno carrydate opcode deliverydate createtime',
  overview: 'carryinvoiceno custname salecontractno carrydate',
  goods: {
    master: 'carryplanid',
    fields: `contractno custcontractno salecontractid cdhsno cdhsname cdhsename cdhsunit cdaddrate cdbackrate`,
    words: contractWords,
    values: contractOf,
  },
  parts: [booking, sums, costs, income, fees, attachments()],
  settings: {
    imports: [
      { ...shippedGoods, kind: 300001 },
      { kind: 300004, from: 501 },
      { kind: 300006, from: 100, fields: { moneykind: 'moneykindid' } },
      { kind: 300009, from: 100, table: 'contact', fields: same('linkemail') },
    ],
  },
  bills: after(1700, { days: 20 }),
})
