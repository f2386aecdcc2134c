/*
 * Holds the fixed facts about the sample company: its own data, its departments, the positions in
 * it and its bank accounts. Company and departments form one tree by number, with the company as
 * the root. Other data refers to these entries by id or key, so an id that is in use should keep
 * its meaning. Names come in Chinese and English.
 */
import type { Text } from '../texts.ts'

/**
 * Id 1 is the root of the tree, and `parentId` in the top departments points to it.
 */
export const company = {
  id: 1,
  /** Names the company's database: the app keeps one local database for each. */
  guid: '6f1f2a5e-52c1-4a0b-9d53-8a1f7c0e4b21',
  name: { zh: '宁波岚栩进出口有限公司', en: 'Ningbo Lanxu Import & Export Co., Ltd.' },
  address: {
    zh: '浙江省宁波市鄞州区海晏北路 000 号 12 楼',
    en: '12th Floor, 000 Haiyan North Road, Yinzhou District, Ningbo, Zhejiang, China',
  },
  phone: '+86 574 5555 0100',
  taxCode: '91330200MA00000000',
}

export interface Department {
  /**
   * Shares its numbers with the company, so 1 is taken.
   */
  id: number
  /** The company or the department above. */
  parentId: number
  name: Text
}

/**
 * A parent stands before its children. The warehouse, 11, belongs to 10, which belongs to the
 * company, 1.
 */
export const departments: Department[] = [
  { id: 2, parentId: 1, name: { zh: '总经办', en: 'General Management' } },
  { id: 3, parentId: 1, name: { zh: '业务中心', en: 'Sales Centre' } },
  { id: 4, parentId: 3, name: { zh: '业务一部（欧洲）', en: 'Sales 1 (Europe)' } },
  { id: 5, parentId: 3, name: { zh: '业务二部（美洲）', en: 'Sales 2 (Americas)' } },
  { id: 6, parentId: 3, name: { zh: '业务三部（亚非）', en: 'Sales 3 (Asia and Africa)' } },
  { id: 7, parentId: 1, name: { zh: '采购部', en: 'Purchasing' } },
  { id: 8, parentId: 1, name: { zh: '产品开发部', en: 'Product Development' } },
  { id: 9, parentId: 1, name: { zh: '品质部', en: 'Quality' } },
  { id: 10, parentId: 1, name: { zh: '单证物流部', en: 'Documents and Logistics' } },
  { id: 11, parentId: 10, name: { zh: '仓库', en: 'Warehouse' } },
  { id: 12, parentId: 1, name: { zh: '财务部', en: 'Finance' } },
  { id: 13, parentId: 1, name: { zh: '行政人事部', en: 'Administration' } },
]

/**
 * Numbered apart from the departments: 3 is a supervisor here and the Sales Centre there.
 * `satisfies` checks the shape but keeps the exact keys, so `positions[position]` accepts only a
 * key that exists.
 */
export const positions = {
  generalManager: { id: 1, name: { zh: '总经理', en: 'General Manager' } },
  manager: { id: 2, name: { zh: '部门经理', en: 'Department Manager' } },
  supervisor: { id: 3, name: { zh: '主管', en: 'Supervisor' } },
  salesperson: { id: 4, name: { zh: '外贸业务员', en: 'Sales Representative' } },
  merchandiser: { id: 5, name: { zh: '跟单员', en: 'Merchandiser' } },
  buyer: { id: 6, name: { zh: '采购员', en: 'Buyer' } },
  developer: { id: 7, name: { zh: '产品开发', en: 'Product Developer' } },
  inspector: { id: 8, name: { zh: '质检员', en: 'Quality inspector' } },
  documents: { id: 9, name: { zh: '单证员', en: 'Document Clerk' } },
  storekeeper: { id: 10, name: { zh: '仓管员', en: 'Storekeeper' } },
  accountant: { id: 11, name: { zh: '会计', en: 'Accountant' } },
  assistant: { id: 12, name: { zh: '行政专员', en: 'Office Assistant' } },
} satisfies Record<string, { id: number; name: Text }>

/** Where money comes in and goes out. */
export const bankAccounts = [
  {
    id: 1,
    bank: { zh: '甬江银行', en: 'Yongjiang Bank' },
    number: '5740 0000 1001',
    currency: 'CNY',
  },
  {
    id: 2,
    bank: { zh: '甬江银行', en: 'Yongjiang Bank' },
    number: '5740 0000 2002',
    currency: 'USD',
  },
  {
    id: 3,
    bank: { zh: '东海商业银行', en: 'East Sea Bank' },
    number: '8800 0000 3003',
    currency: 'EUR',
  },
]
