import type { JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { localizeServerText } from '@/core/translations'
import { readFields } from '@/core/record-fields'

const fields = {
  box_id: 'integer',
  box_name: 'text',
  box_value: 'integer',
  box_type: 'integer',
  group_id: 'integer',
  customer_id: 'integer',
  contact_id: 'integer',
  inner_op_code: 'text',
  parent_id: 'integer',
} as const

interface BoxKind {
  icon: string
  groupCode?: number
  /** It only holds other boxes. */
  isFolder?: boolean
  /** What it holds comes when one opens it. */
  isExpandable?: boolean
}

const folder = { isFolder: true, isExpandable: true }
const waiting = { icon: 'schedule_send', groupCode: -1 }
const sent = { icon: 'send', groupCode: -2 }

/** By type, some by type and value. */
const kinds: Record<string, BoxKind> = {
  0: { icon: 'inbox', groupCode: 0 },
  '1.0': waiting,
  '1.1': waiting,
  '1.2': waiting,
  '1.3': waiting,
  '1.4': { icon: 'check_box', groupCode: -999 },
  '1.9': waiting,
  '2.0': sent,
  '2.9': sent,
  '3.0': { icon: 'drafts', groupCode: -3 },
  '4.0': { icon: 'delete', groupCode: -4 },
  '5.0': { icon: 'delete_forever', groupCode: -5 },
  '9.0': { icon: 'folder_special', groupCode: -9, ...folder },
  10: { icon: 'people', groupCode: -12, isExpandable: true },
  '12.0': { icon: 'search', groupCode: -10, ...folder },
  17: { icon: 'contacts', groupCode: -13, ...folder },
  '18.0': { icon: 'groups', groupCode: -8, ...folder },
  '20.20': { icon: 'inbox', groupCode: -99 },
}

export const MAIN_BOX = 11
const INBOX = 0
/** Boxes of these kinds hand their kind down to those in them. */
const inherited = [9, 10, 12, 17, 18]
const alwaysExpandable = [9, 10, 12, 17]

/** A box of mails, as the server tells it. */
export class MailBoxNode extends Model {
  readonly box_id: number
  readonly box_type: number | null
  readonly box_value: number
  readonly contact_id: number
  readonly customer_id: number
  readonly inner_op_code: string | null
  readonly parent_id: number
  readonly icon: string
  /** The number under which its mails are kept. */
  readonly groupCode: number | null
  /** Its mails can be listed. */
  readonly isSelectable: boolean
  isExpandable: boolean
  childrenLoaded = false
  children: MailBoxNode[] = []
  totalCount = 0
  unreadCount = 0
  private readonly box_name: string

  constructor(
    map: JsonMap,
    public parent?: MailBoxNode,
  ) {
    super()
    const box = readFields(map, fields)
    this.box_id = box.box_id ?? 0
    this.box_name = box.box_name ?? ''
    this.box_value = box.box_value ?? 0
    this.contact_id = box.contact_id ?? 0
    this.customer_id = box.customer_id ?? 0
    this.inner_op_code = box.inner_op_code
    this.parent_id = box.parent_id ?? -1
    const above = parent?.box_type ?? -1
    this.box_type = box.box_type === INBOX && inherited.includes(above) ? above : box.box_type

    const kind = parent ? undefined : this.kind
    this.icon = kind?.icon ?? 'folder'
    this.groupCode = kind?.groupCode ?? box.group_id
    this.isSelectable = !kind?.isFolder && (this.box_type !== MAIN_BOX || this.parent_id > 0)
    this.isExpandable = parent
      ? alwaysExpandable.includes(this.box_type ?? -1)
      : (kind?.isExpandable ?? false)
  }

  /** The server's captions may come later than its boxes. */
  get name() {
    return localizeServerText(this.box_name)
  }

  get label() {
    const { name, unreadCount, totalCount } = this
    return totalCount > 0 ? `${name}  (${unreadCount}/${totalCount})` : name
  }

  /** From the top down, itself at the end. */
  get path(): MailBoxNode[] {
    return [...(this.parent?.path ?? []), this]
  }

  private get kind() {
    return kinds[`${this.box_type}.${this.box_value}`] ?? kinds[`${this.box_type}`]
  }
}
