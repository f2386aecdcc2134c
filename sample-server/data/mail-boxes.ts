import type { Text } from '../texts.ts'

/** A box as the wire tells it: its kind by type and value, and the number under which its mails are kept. */
interface MailBox {
  id: number
  name: Text
  type: number
  value?: number
  group?: number
  parent?: number
}

const ownBoxes = 1
export const customerBoxes = 20
export const colleagueBoxes = 30
export const contactBoxes = 40

/** The boxes that every user has; those of single customers and colleagues come when one opens theirs. */
export const mailBoxes: MailBox[] = [
  { id: ownBoxes, name: { zh: '我的邮件', en: 'My mail' }, type: 11 },
  { id: 2, name: { zh: '收件箱', en: 'Inbox' }, type: 0, group: 0, parent: ownBoxes },
  { id: 3, name: { zh: '待我审批', en: 'For my approval' }, type: 1, value: 4, parent: ownBoxes },
  { id: 4, name: { zh: '待发箱', en: 'To be sent' }, type: 1, group: -1, parent: ownBoxes },
  { id: 5, name: { zh: '已发送', en: 'Sent' }, type: 2, group: -2, parent: ownBoxes },
  { id: 6, name: { zh: '草稿箱', en: 'Drafts' }, type: 3, group: -3, parent: ownBoxes },
  { id: 7, name: { zh: '已删除', en: 'Deleted' }, type: 4, group: -4, parent: ownBoxes },
  { id: 8, name: { zh: '彻底删除', en: 'Deleted for good' }, type: 5, group: -5, parent: ownBoxes },
  { id: customerBoxes, name: { zh: '客户邮件', en: 'Customer mail' }, type: 10 },
  { id: colleagueBoxes, name: { zh: '内部邮件', en: 'Internal mail' }, type: 18 },
]

/** In place of them where the mails of one customer are shown. */
export const boxesOfCustomer: MailBox[] = [
  { id: customerBoxes, name: { zh: '客户邮件', en: 'Customer mail' }, type: 10 },
  { id: contactBoxes, name: { zh: '联系人邮件', en: 'Mail by contact' }, type: 17 },
]

export const mailLabels = ['询价', '报价', '样品', '订单', '投诉'].map((name, index) => ({
  noteid: index + 1,
  notename: name,
  color: 0,
  userange: '',
  shortkey: '',
  opcode: '',
  sortid: index + 1,
  status: '1',
}))

/** Who gets the mails that have no owner of their own; the first rule that fits and names somebody counts. */
export const distributionRules = [
  {
    id: 1,
    condition: 0,
    operator: 0,
    rule_value: '投诉',
    dest_type: '0',
    op_code: 'boss',
    op_codes: [],
  },
  {
    id: 2,
    condition: 10,
    operator: 0,
    rule_value: '',
    dest_type: '1',
    op_code: '',
    op_codes: ['linyue', 'chenbo'],
  },
  {
    id: 3,
    condition: 99,
    operator: 0,
    rule_value: '',
    dest_type: '1',
    op_code: '',
    op_codes: ['xuhan', 'fangzhi'],
  },
]

/** Under which customer a mail belongs whose sender nobody knows. */
export const mergeRules = [
  {
    id: 1,
    condition: 1,
    operator: 0,
    value: 'fair.example.com',
    cust_id: 1,
    link_id: 0,
    box_id: 0,
    inner_op_code: '',
  },
]
