import { customer } from './customer.ts'
import { express } from './express.ts'
import type { BillModule } from './module.ts'
import { product } from './product.ts'
import { quotation } from './quotation.ts'
import { sale } from './sale.ts'

export const billModules: BillModule[] = [customer, express, product, quotation, sale]
