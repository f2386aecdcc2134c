import { textOf } from '@/core/json'
import type { Bill } from '@/bills/model/bill'
import type { BillModule } from '@/bills/model/module'
import { isUnderWay } from '@/bills/model/standing'
import { findBoxTypeForStatus } from '@/bills/rights'

/** The bill is approved, and its goods are to be moved as it says. */
export const isAudited = ({ model, head }: Bill) =>
  findBoxTypeForStatus(model, head?.data ?? {}) === 'bmAudit'

/** Its goods have been moved. */
export const isBooked = ({ model, head }: Bill) => isUnderWay(model.module, head?.data ?? {})

/** A red bill takes back what was booked by mistake: once approved, it stays so. */
export const keepsRedBills: BillModule['mayReview'] = (operation, { billtype }) =>
  operation === 'aotNoPass' && textOf(billtype) !== '0' ? false : undefined
