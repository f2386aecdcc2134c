import { departments, positions } from './company.ts'
import type { RoleName } from './rights.ts'

/** Every sample user signs in with it. */
export const samplePassword = 'demo123'

/** The scheme of those who want short forms. */
export const shortScheme = 2

/** Whose records a user may see besides his own; in the order of their numbers on the wire. */
export const managementScopes = ['none', 'all', 'department', 'range', 'custom'] as const

export interface User {
  id: number
  /** The name to sign in with. */
  code: string
  name: string
  englishName: string
  mobile: string
  phone: string
  email: string
  departmentId: number
  position: keyof typeof positions
  role: RoleName
  scope: (typeof managementScopes)[number]
  /** With the scopes `range` and `custom`: the codes of the managed users. */
  managed: string[]
  /** The scheme of form layouts that the user works with; 0: none of his own. */
  schemeId: number
}

const user = (
  id: number,
  code: string,
  name: string,
  englishName: string,
  departmentId: number,
  position: User['position'],
  role: RoleName,
  scope: User['scope'] = 'none',
  managed: string[] = [],
): User => {
  const extension = `${id}`.padStart(2, '0')
  return {
    id,
    code,
    name,
    englishName,
    mobile: `138000000${extension}`,
    phone: `+86 574 5555 01${extension}`,
    email: `${code}@example.com`,
    departmentId,
    position,
    role,
    scope,
    managed,
    // Those who look after single colleagues want short forms.
    schemeId: managed.length ? shortScheme : 0,
  }
}

export const users: User[] = [
  // The account for setting the system up: no employee, and without a profile of its own.
  user(1, '000', '系统设置账号', 'System Setup', 1, 'generalManager', 'administrator', 'all'),
  user(2, 'boss', '顾岚', 'Lan Gu', 2, 'generalManager', 'administrator', 'all'),
  user(3, 'demo', '沈嘉宁', 'Jenny Shen', 3, 'manager', 'salesManager', 'department'),
  user(4, 'buyer', '周启明', 'Kevin Zhou', 7, 'manager', 'buyer', 'department'),
  user(5, 'warehouse', '何立军', 'Leo He', 11, 'supervisor', 'warehouse', 'department'),
  user(6, 'accountant', '吴雅琴', 'Grace Wu', 12, 'manager', 'accountant', 'department'),
  user(7, 'linyue', '林悦', 'Joy Lin', 4, 'supervisor', 'salesperson', 'range', [
    'xuhan',
    'fangzhi',
  ]),
  user(8, 'xuhan', '徐涵', 'Hannah Xu', 4, 'salesperson', 'salesperson'),
  user(9, 'fangzhi', '方致远', 'Frank Fang', 4, 'salesperson', 'salesperson'),
  user(10, 'maoyi', '毛艺', 'Yvonne Mao', 4, 'merchandiser', 'salesperson'),
  user(11, 'chenbo', '陈博', 'Bob Chen', 5, 'supervisor', 'salesperson', 'custom', ['tangxin']),
  user(12, 'tangxin', '唐欣', 'Cindy Tang', 5, 'salesperson', 'salesperson'),
  user(13, 'jiangnan', '江楠', 'Nancy Jiang', 5, 'salesperson', 'salesperson'),
  user(14, 'yuhao', '余昊', 'Howard Yu', 6, 'salesperson', 'salesperson'),
  user(15, 'dingmin', '丁敏', 'Mindy Ding', 6, 'merchandiser', 'salesperson'),
  user(16, 'qianjin', '钱进', 'Jim Qian', 7, 'buyer', 'buyer'),
  user(17, 'luoying', '罗颖', 'Linda Luo', 7, 'buyer', 'accessoriesBuyer'),
  user(18, 'shixuan', '施璇', 'Sharon Shi', 8, 'developer', 'buyer'),
  user(19, 'weiqiang', '魏强', 'Victor Wei', 9, 'supervisor', 'quality', 'department'),
  user(20, 'pengfei', '彭飞', 'Philip Peng', 9, 'inspector', 'quality'),
  user(21, 'caijing', '蔡静', 'Janet Cai', 10, 'manager', 'documents', 'department'),
  user(22, 'dongli', '董莉', 'Lily Dong', 10, 'documents', 'documents'),
  user(23, 'zhaogang', '赵刚', 'Gary Zhao', 11, 'storekeeper', 'warehouse'),
  user(24, 'yeqing', '叶青', 'Olivia Ye', 12, 'accountant', 'accountant'),
  user(25, 'hejia', '贺佳', 'Holly He', 13, 'assistant', 'office'),
  user(26, 'sunyu', '孙宇', 'Simon Sun', 13, 'manager', 'office', 'department'),
]

/** The account for setting the system up is nobody's. */
export const employees = users.filter(({ code }) => code !== '000')

export const nameOfUser = (code: unknown) => users.find((user) => user.code === code)?.name ?? ''

/** Whether the one looks after the work of the other. */
export function manages(user: User, other: User): boolean {
  if (user.scope === 'all') return true
  if (user.scope === 'department') return isWithin(other.departmentId, user.departmentId)
  return user.managed.includes(other.code)
}

function isWithin(departmentId: number, ancestorId: number): boolean {
  if (departmentId === ancestorId) return true
  const parent = departments.find(({ id }) => id === departmentId)?.parentId
  return parent !== undefined && isWithin(parent, ancestorId)
}
