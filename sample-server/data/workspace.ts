import { formatDateTime, type Text } from '../texts.ts'
import { customer } from './modules/customer.ts'
import type { BillModule, Row } from './modules/module.ts'
import { sale } from './modules/sale.ts'

/** What the home page counts: records of a module, as far as this server has them. */
interface Counted {
  id: number
  moduleId: number
  label: Text
  module?: BillModule
  holds?: (row: Row) => boolean
}

/** Those without records of their own stand for what the module has to approve. */
export interface TodoKind extends Counted {
  /** One of the app's module pictures. */
  icon: string
  /** 1: what waits for an approval, in modules that show it in their own lists. */
  kind?: number
}

const daysFromNow = (days: number) => formatDateTime(Date.now() + days * 86_400_000).slice(0, 10)

const isRunning = ({ status, execstatus }: Row) => status !== '1' && execstatus === '1'

export const unreadMails = 200_001
export const mailsToApprove = 200_002
export const unreadMessages = 90_001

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
  todo(10_001, 100, 'customer', ['本月新客户', 'New customers this month'], {
    module: customer,
    holds: ({ createdate }) => `${createdate}` >= daysFromNow(-30),
  }),
  todo(unreadMessages, 900, 'message', ['未读消息', 'Unread messages']),
  todo(210_101, 2101, 'purchase', ['待批采购', 'Purchases to approve']),
  todo(410_001, 4100, 'inquire', ['待批询价', 'Inquiries to approve']),
  todo(180_101, 1801, 'task', ['待批任务', 'Tasks to approve']),
  todo(320_201, 3202, 'payment', ['待批付款', 'Payments to approve']),
]

export const warnings: Counted[] = [
  {
    id: 1,
    moduleId: 1700,
    label: { zh: '[合同]七天内交货', en: '[Contracts] Due within seven days' },
    module: sale,
    holds: (row) =>
      isRunning(row) &&
      `${row.deliverydate}` >= daysFromNow(0) &&
      `${row.deliverydate}` < daysFromNow(8),
  },
  {
    id: 2,
    moduleId: 1700,
    label: { zh: '[合同]逾期未交货', en: '[Contracts] Overdue' },
    module: sale,
    holds: (row) => isRunning(row) && `${row.deliverydate}` < daysFromNow(0),
  },
  {
    id: 3,
    moduleId: 100,
    label: { zh: '[客户]信用额度不足一万', en: '[Customers] Credit limit below 10,000' },
    module: customer,
    holds: ({ status, credit }) => status === '0' && Number(credit) < 10_000,
  },
  {
    id: 4,
    moduleId: 100,
    label: { zh: '[客户]没有电话', en: '[Customers] Without a phone number' },
    module: customer,
    holds: ({ telno }) => !telno,
  },
  {
    id: 5,
    moduleId: 3202,
    label: { zh: '[付款]三天内到期', en: '[Payments] Due within three days' },
  },
  {
    id: 6,
    moduleId: 1700,
    label: { zh: '[合同]变更过且未完成', en: '[Contracts] Changed and still open' },
    module: sale,
    holds: (row) => isRunning(row) && Number(row.chgno) > 0,
  },
]
