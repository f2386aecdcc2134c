import { textOf } from '@/core/json'
import type { Bill } from '@/bills/model/bill'
import type { RecordPlace } from '@/bills/model/edit-rules'
import { findBoxTypeForStatus } from '@/bills/model/list-boxes'
import type { BillModule } from '@/bills/model/module'
import { kindOf } from '@/bills/model/record-kinds'
import { isUnderWay } from '@/bills/model/standing'
import type { RecordRowModel } from '@/forms/record/record-row-model'

/** The bill is approved, and its goods are to be moved as it says. */
export const isAudited = ({ model, head }: Bill) =>
  findBoxTypeForStatus(model, head?.data ?? {}) === 'bmAudit'

/** Its goods have been moved. */
export const isBooked = ({ model, head }: Bill) => isUnderWay(model.module, head?.data ?? {})

/** Single goods have been moved; others can still be added. */
export const areMoved = ({ isNew }: RecordRowModel, { bill }: RecordPlace) =>
  !isNew && isBooked(bill)

/** It takes back what another bill has brought in. */
export const isRedBill = ({ model, head }: Bill) =>
  kindOf(model.module, head?.data ?? {})?.name === 'red'

/** A red bill takes back what was booked by mistake: once approved, it stays so. */
export const keepsRedBills: BillModule['mayReview'] = (operation, { billtype }) =>
  operation === 'aotNoPass' && textOf(billtype) !== '0' ? false : undefined
