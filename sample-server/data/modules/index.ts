import { allModules, type BillModule } from './module.ts'
// One line for each module.
import './customer.ts'
import './express.ts'
import './inbound-notice.ts'
import './initial-inbound.ts'
import './product.ts'
import './purchase.ts'
import './purchase-inbound.ts'
import './quotation.ts'
import './sale.ts'
import './sale-outbound.ts'
import './task.ts'
import './production.ts'
import './inspection.ts'

export const billModules: BillModule[] = allModules()
