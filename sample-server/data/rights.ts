import { catalogue, type ModuleIdentity } from './modules/catalogue.ts'
import type { User } from './users.ts'

/** The groups in which rights are given: the modules of the system, and the prices of products. */
const rightGroups = {
  customer: 100,
  mail: 200,
  contact: 300,
  express: 400,
  product: 501,
  file: 701,
  message: 900,
  quotation: 1600,
  sale: 1700,
  task: 1801,
  inquiryTask: 1802,
  production: 2000,
  purchase: 2101,
  inspection: 2400,
  shipmentPlan: 3000,
  shipment: 3001,
  declaration: 3101,
  settlement: 3102,
  invoice: 3103,
  payIn: 3201,
  payment: 3202,
  fee: 3207,
  payable: 3208,
  receivables: 3209,
  sample: 3800,
  followUp: 3900,
  inquiry: 4100,
  generatedInquiry: 4101,
  payCent: 4500,
  sampleNotice: 5500,
  inboundNotice: 6301,
  productionInbound: 6311,
  purchaseInbound: 6312,
  productionReturn: 6313,
  saleReturn: 6314,
  inspectionInbound: 6315,
  otherInbound: 6316,
  warehouseInspection: 6321,
  outboundNotice: 6330,
  saleOutbound: 6331,
  productionOutbound: 6332,
  purchaseReturn: 6333,
  otherOutbound: 6334,
  initialInbound: 6341,
  movement: 6351,
  counting: 6361,
  stock: 6371,
}
type RightGroup = keyof typeof rightGroups

const everybody: RightGroup[] = ['mail', 'message', 'file', 'express', 'followUp']
const selling: RightGroup[] = [
  'customer',
  'contact',
  'inquiryTask',
  'quotation',
  'sale',
  'sample',
  'sampleNotice',
]
const buying: RightGroup[] = ['purchase', 'inquiry', 'generatedInquiry', 'task']
const shipping: RightGroup[] = ['shipmentPlan', 'shipment', 'declaration', 'settlement', 'invoice']
const money: RightGroup[] = ['payIn', 'payment', 'fee', 'payable', 'receivables', 'payCent']
const storing = Object.entries(rightGroups).flatMap(([name, id]) =>
  id > 6300 ? [name as RightGroup] : [],
)

/** To see what a product costs the company, and what its customers pay. */
const costs = 50121
const salesPrices = 50122

interface Role {
  full: RightGroup[]
  view: RightGroup[]
  lacks?: number[]
  has?: number[]
}

/**
 * `full`: may do all there is in the module, but for what he `lacks`. `view`: may open it and no more than what he `has` a
 * right to.
 */
const roles = {
  administrator: { full: Object.keys(rightGroups) as RightGroup[], view: [] },
  salesManager: {
    full: [...everybody, ...selling, ...shipping, 'product', 'task'],
    view: ['purchase', 'inquiry', 'payIn', 'receivables', 'inspection', 'stock'],
  },
  salesperson: {
    full: [...everybody, ...selling],
    view: ['product', 'inquiry', 'shipment', 'stock'],
    has: [salesPrices],
  },
  buyer: {
    full: [...everybody, ...buying, 'product', 'inspection', 'production'],
    view: ['sale', 'inquiryTask', 'payable', 'payment', 'purchaseInbound', 'stock'],
  },
  // Buys and orders accessories, and nothing else.
  accessoriesBuyer: {
    full: [...everybody, 'purchase', 'task', 'inquiry'],
    view: ['product', 'sale', 'stock'],
    lacks: [210101, 210121, 180101, 180117, 410001, 410018],
    has: [costs],
  },
  documents: { full: [...everybody, ...shipping], view: ['customer', 'sale', 'purchase', 'stock'] },
  warehouse: {
    full: [...everybody, ...storing],
    view: ['product', 'purchase', 'production', 'sale', 'shipment'],
  },
  accountant: {
    full: [...everybody, ...money, 'settlement', 'invoice'],
    view: ['customer', 'product', 'sale', 'purchase', 'shipment', 'declaration'],
    has: [costs, salesPrices],
  },
  quality: {
    full: [...everybody, 'inspection', 'warehouseInspection'],
    view: ['product', 'purchase', 'production'],
  },
  office: { full: everybody.filter((group) => group !== 'file'), view: ['file'] },
} satisfies Record<string, Role>

export type RoleName = keyof typeof roles

/** What undoes an approval is left to those who manage a whole department. */
const managersRights = new Set(
  Object.values<ModuleIdentity>(catalogue).flatMap(
    ({ approvedEditRight, changedDeleteRight, approvalRights = {} }) => [
      approvedEditRight,
      changedDeleteRight,
      approvalRights.revoke,
      approvalRights.toDraft,
    ],
  ),
)

export function modulesOf(role: RoleName): number[] {
  const { full, view } = roles[role]
  return [...full, ...view].map((name: RightGroup) => rightGroups[name])
}

/** Whether the module is their daily work: others only look something up there. */
export const worksIn = (user: User, moduleId: number) =>
  authorityOf(user)[moduleId]?.includes(moduleId * 100 + 1) ?? false

/** Who has it may not put customers into the public pool. */
const keepsCustomers = 10043

/** The right codes by group: a code is its group's number followed by two digits. */
export function authorityOf({ role, scope }: User): Record<string, number[]> {
  const { full, lacks = [], has = [] }: Role = roles[role]
  const isManager = scope === 'all' || scope === 'department'
  const isHeld = (code: number) =>
    code !== keepsCustomers && !lacks.includes(code) && (isManager || !managersRights.has(code))
  const groups = full.map((name) => rightGroups[name])
  const whole = groups.map((group) => {
    const codes = Array.from({ length: 100 }, (_, index) => group * 100 + index)
    return [group, codes.filter(isHeld)]
  })
  return Object.fromEntries([...whole, ...(has.length ? [[rightGroups.product, has]] : [])])
}
