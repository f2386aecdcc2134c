import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { UserSession } from '@/core/session'
import { hasUserRight } from '@/bills/rights'
import { readFields } from '@/core/record-fields'
import { MAIN_BOX, MailBoxNode } from './mail-box-node'

/** Whose boxes they are. */
export interface BoxOwner {
  customer_id: number | null
  op_code: string
}

const countFields = {
  group_id: 'integer',
  account: 'text',
  box_value: 'integer',
  contact_id: 'integer',
  cust_box_id: 'integer',
  inner_op_code: 'text',
  total_num: 'integer',
  un_read_num: 'integer',
} as const

/** How many mails there are under one number. */
type MailBoxCount = ReturnType<typeof parseMailBoxCount>

const parseMailBoxCount = (map: JsonMap) => readFields(map, countFields)

const INBOX = 0
const CUSTOMERS = 10
const GONE_FOR_GOOD = 5
const SEES_GONE_MAILS = 20031

/** The boxes of the mail list. */
export class MailBoxes extends Model {
  roots: readonly MailBoxNode[] = []
  selected: MailBoxNode | undefined
  /** As they came last, for boxes that come later. */
  private counts: readonly MailBoxCount[] = []

  constructor(
    private readonly session: UserSession,
    private readonly owner: () => BoxOwner,
  ) {
    super()
  }

  get mainRootBox() {
    return this.roots.findLast(({ box_type }) => box_type === MAIN_BOX)
  }

  get customerBox() {
    return this.roots.findLast(({ box_type }) => box_type === CUSTOMERS)
  }

  /** What a list shows that begins without a box: the inbox, which lies among the user's own boxes or before them. */
  get defaultBox() {
    const first = this.roots.find(({ box_type }) => box_type === INBOX || box_type === MAIN_BOX)
    return first?.box_type === MAIN_BOX
      ? first.children.find(({ box_type }) => box_type === INBOX)
      : first
  }

  async loadMailBoxTree() {
    const { roots } = this
    const data = { box_type: -1, parent_id: -1, ...this.owner() }
    const rows = await this.session.loadDataList('mail/get-box', { data })
    // A later request was quicker, and the user has gone on with its boxes.
    if (roots !== this.roots) return
    const boxes = rows.map((row) => new MailBoxNode(row))
    const hidden = hasUserRight(SEES_GONE_MAILS) ? undefined : GONE_FOR_GOOD
    this.roots = buildMailBoxTree(boxes.filter(({ box_type }) => box_type !== hidden))
    if (!this.isOf(data)) this.forgetChildren()
  }

  /** The boxes within one, which may turn out to hold none. */
  async loadBoxChildren(box: MailBoxNode) {
    if (!box.isExpandable || box.childrenLoaded) return
    const { box_type, box_id, contact_id, parent, path } = box
    const data = {
      box_type,
      parent_id: !parent && (box_type === 10 || box_type === 17) ? 0 : box_id,
      root_id: path[0]?.box_id,
      contact_id: box_type === 17 && path.length === 2 ? contact_id : null,
      ...this.owner(),
    }
    const rows = await this.session.loadDataList('mail/get-box', { data })
    if (box.childrenLoaded || !this.isOf(data)) return
    box.children = rows.map((row) => new MailBoxNode(row, box))
    box.childrenLoaded = true
    box.isExpandable = box.children.length > 0
    distributeBoxCounts(box, this.counts)
  }

  /** Nobody is told when they don't come: mails can be read without them. */
  async loadBoxCounts(account: string | null) {
    try {
      const data = { account, ...this.owner() }
      const rows = await this.session.loadDataList('mail/get-box-num', { data })
      const counts = rows.map(parseMailBoxCount)
      if (!counts.length || !this.isOf(data)) return
      this.counts = counts
      for (const root of this.roots) distributeBoxCounts(root, counts)
    } catch (error) {
      debugLog('get-box-num: ', error)
    }
  }

  /** The box that a page begins with, by its id or, below 0, by the number of its mails. */
  selectStartBox(value: number | null | undefined) {
    if (this.owner().customer_id) this.selected = this.customerBox
    else if (value) {
      this.selected =
        this.roots.find(({ box_id }) => box_id === value) ??
        this.mainRootBox?.children.find(({ groupCode }) => value < 0 && groupCode === value)
    }
  }

  /** Whether the page still shows those for whom something was asked. */
  private isOf({ op_code }: BoxOwner) {
    return op_code === this.owner().op_code
  }

  /** For the boxes of somebody else. */
  forgetChildren() {
    this.selected = undefined
    this.counts = []
    for (const root of this.roots) {
      distributeBoxCounts(root, [])
      if (root === this.mainRootBox || !root.childrenLoaded) continue
      root.children = []
      root.childrenLoaded = false
      root.isExpandable = true
    }
  }
}

/** Boxes whose parent isn't there are left out, and none lies in itself. */
function buildMailBoxTree(boxes: readonly MailBoxNode[]): MailBoxNode[] {
  const byId = new Map(boxes.map((box) => [box.box_id, box]))
  for (const box of boxes) {
    const parent = isRoot(box) ? undefined : byId.get(box.parent_id)
    if (!parent || parent.path.includes(box)) continue
    box.parent = parent
    parent.children.push(box)
    parent.isExpandable = parent.childrenLoaded = true
  }
  return boxes.filter(isRoot)
}

const isRoot = ({ parent_id }: MailBoxNode) => parent_id < 1

const counted = (groupCode: number | null) =>
  groupCode !== null && ((groupCode >= -5 && groupCode <= 0) || groupCode === -999)

/** Writes into a box and those below it how many mails they hold. */
export function distributeBoxCounts(box: MailBoxNode, counts: readonly MailBoxCount[]) {
  for (const child of box.children) distributeBoxCounts(child, counts)
  const { box_type, box_value, customer_id, groupCode, children } = box
  const isFolder = [10, 11, 12].includes(box_type ?? -1) || (box_type === 9 && customer_id <= 0)
  if (isFolder || !counted(groupCode)) return
  const own = counts.filter((count) => isCountOf(box, count))
  box.totalCount = own.reduce((total, { total_num }) => total + (total_num ?? 0), 0)
  box.unreadCount = own.reduce((total, { un_read_num }) => total + (un_read_num ?? 0), 0)

  if (box_type !== INBOX || box_value !== 0 || groupCode !== 0) return
  const [rest, part] = [1, 2].map((value) => children.find((child) => child.box_value === value))
  if (!rest || !part) return
  rest.totalCount = box.totalCount - part.totalCount
  rest.unreadCount = box.unreadCount - part.unreadCount
}

function isCountOf(box: MailBoxNode, count: MailBoxCount) {
  const { box_type, box_id, box_value, contact_id, inner_op_code, groupCode } = box
  if (groupCode === -999) return count.group_id === -999
  if (box_type === 17) return count.contact_id === contact_id && count.cust_box_id === 0
  if (box_type === 9) return count.cust_box_id === box_id
  return (
    count.group_id === groupCode &&
    count.box_value === box_value &&
    (count.inner_op_code ?? '') === (inner_op_code ?? '')
  )
}
