import { formatDateTime, type Text } from '../texts.ts'
import { customer } from './modules/customer.ts'
import type { BillModule, Row } from './modules/module.ts'
import { purchase } from './modules/purchase.ts'
import { sale } from './modules/sale.ts'

/** What waits for a user; otherwise what the module has to approve. */
export interface TodoKind {
  id: number
  moduleId: number
  label: Text
  /** One of the app's module pictures. */
  icon: string
  /** 1: what waits for an approval, in modules that show it in their own lists. */
  kind?: number
}

/** Records of a module that somebody should look at. */
interface Warning {
  id: number
  label: Text
  module: BillModule
  holds: (row: Row) => boolean
}

/**
 * Only the date is kept, without the time, so that days can be compared as texts.
 */
const daysFromNow = (days: number) => formatDateTime(Date.now() + days * 86_400_000).slice(0, 10)

const isRunning = ({ status, execstatus }: Row) => status !== '1' && execstatus === '1'

/**
 * The upper bound is exclusive, and `days + 1` lets the whole last day in, even where the field
 * carries a time: on the 1st, `isDueWithin(7)` takes the 1st through the 8th. A missing date turns
 * into the text `undefined` or `null`, which sorts behind digits and so fails that bound.
 */
const isDueWithin = (days: number) => (row: Row) =>
  isRunning(row) &&
  `${row.deliverydate}` >= daysFromNow(0) &&
  `${row.deliverydate}` < daysFromNow(days + 1)

export const unreadMails = 200_001
export const mailsToApprove = 200_002
export const unreadMessages = 90_001

/**
 * `more` is spread last, so its fields win over those set before it.
 */
const todo = (
  id: number,
  moduleId: number,
  icon: string,
  [zh, en]: [string, string],
  more: Partial<TodoKind> = {},
): TodoKind => ({ id, moduleId, icon, label: { zh, en }, ...more })

export const todoKinds: TodoKind[] = [
  todo(170_001, 1700, 'sale', ['待批合同', 'Contracts to approve']),
  todo(160_001, 1600, 'quotation', ['待批报价', 'Quotations to approve']),
  todo(unreadMails, 200, 'mail', ['未读邮件', 'Unread mails']),
  todo(mailsToApprove, 200, 'mail', ['待批邮件', 'Mails to approve'], { kind: 1 }),
  todo(unreadMessages, 900, 'message', ['未读消息', 'Unread messages']),
  todo(210_101, 2101, 'purchase', ['待批采购', 'Purchases to approve']),
  todo(410_001, 4100, 'inquire', ['待批询价', 'Inquiries to approve']),
  todo(180_101, 1801, 'task', ['待批任务', 'Tasks to approve']),
  todo(320_201, 3202, 'payment', ['待批付款', 'Payments to approve']),
]

export const warnings: Warning[] = [
  {
    id: 1,
    label: { zh: '[合同]七天内交货', en: '[Contracts] Due within seven days' },
    module: sale,
    holds: isDueWithin(7),
  },
  {
    id: 2,
    label: { zh: '[合同]逾期未交货', en: '[Contracts] Overdue' },
    module: sale,
    holds: (row) => isRunning(row) && `${row.deliverydate}` < daysFromNow(0),
  },
  {
    id: 3,
    label: { zh: '[客户]信用额度不足一万', en: '[Customers] Credit limit below 10,000' },
    module: customer,
    // An empty or null credit counts as 0 and is listed; exactly 10,000 is not.
    holds: ({ status, credit }) => status === '0' && Number(credit) < 10_000,
  },
  {
    id: 4,
    label: { zh: '[客户]没有电话', en: '[Customers] Without a phone number' },
    module: customer,
    holds: ({ telno }) => !telno,
  },
  {
    id: 5,
    label: { zh: '[采购]三天内到期', en: '[Purchases] Due within three days' },
    module: purchase,
    holds: isDueWithin(3),
  },
  {
    id: 6,
    label: { zh: '[合同]变更过且未完成', en: '[Contracts] Changed and still open' },
    module: sale,
    holds: (row) => isRunning(row) && Number(row.chgno) > 0,
  },
  {
    id: 7,
    label: { zh: '[客户]本月新客户', en: '[Customers] New this month' },
    module: customer,
    // The first eight characters of today's date hold year, month and the dash, so adding `01`
    // gives the first of this month.
    holds: ({ status, createdate }) =>
      status === '0' && `${createdate}` >= `${daysFromNow(0).slice(0, 8)}01`,
  },
]
