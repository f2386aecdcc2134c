import { debugLog } from '@/core/log'
import { localizeServerText } from '@/core/translations'
import { OptionMenu } from '@/ui/filter-bar/option-menu'
import { createOptionTreeNode, type OptionTreeNode } from '@/ui/filter-bar/option-tree'
import type { BoxType, ListBox } from '../model/list-boxes'

interface BoxMenuOptions {
  /** Where the preferences keep the box that the user has made the default. */
  preferenceKey: string
  /** The list begins with the first box of this kind. */
  boxType?: BoxType | undefined
  /** None lies below another, and each can be chosen. */
  isFlat?: boolean
  /** Gets what lies below a box if the server has not told yet. */
  loadChildren?: (box: ListBox) => Promise<readonly ListBox[]>
}

const unlistedTypes: readonly BoxType[] = ['bmCustomer', 'bmAuditHis']

/** The boxes of a module's list as a tree, and the one that it shows. */
export class BoxMenu extends OptionMenu {
  constructor(
    private boxes: readonly ListBox[],
    private readonly menu: BoxMenuOptions,
  ) {
    const options = menu.isFlat ? boxes.map((box) => toBoxOption(box)) : toBoxOptions(boxes)
    super(options, menu.preferenceKey)
    const { boxType = 'bmOperator' } = menu
    const firstOf = (type: BoxType) => boxes.find(({ box_type }) => box_type === type)
    const first = this.findOption((firstOf(boxType) ?? boxes[0])?.box_id)
    const operators = this.findOption(firstOf('bmOperator')?.box_id)
    if (first) this.select(first)
    if (operators?.children.length) void this.toggle(operators)
  }

  get current() {
    return this.selected && findBox(this.boxes, this.selected)
  }

  protected override async loadBelow(option: OptionTreeNode) {
    const box = findBox(this.boxes, option)
    if (!box || option.children.length || !this.menu.loadChildren) return
    const children = await this.menu.loadChildren(box)
    this.boxes = [...this.boxes, ...children]
    option.children = toBoxOptions(children, this.rootOf(box))
    option.hasChild = option.children.length > 0
  }

  private rootOf(box: ListBox): ListBox {
    const above = this.boxes.find(({ box_id }) => box_id === box.parent_id)
    return above && above !== box ? this.rootOf(above) : box
  }

  protected override toStored(option: OptionTreeNode) {
    return String(option.value)
  }

  /** It may lie below a box that nobody has opened yet. */
  protected override async findStored(text: string) {
    const id = Number(text)
    const asked = new Set<unknown>()
    const isClosed = ({ value, hasChild, children }: OptionTreeNode) =>
      hasChild && !children.length && !asked.has(value)
    for (;;) {
      const found = this.findOption(id)
      const closed = this.all.find(isClosed)
      if (found || !closed) return found
      asked.add(closed.value)
      await this.load(closed).catch(debugLog)
    }
  }
}

const findBox = (boxes: readonly ListBox[], { value }: OptionTreeNode) =>
  boxes.find(({ box_id }) => box_id === value)

const toBoxOption = (
  { box_id, box_name }: ListBox,
  values?: Partial<OptionTreeNode>,
): OptionTreeNode => ({
  ...createOptionTreeNode({ value: box_id, ...values }),
  // The server's English captions may come later than its boxes.
  get name() {
    return localizeServerText(box_name)
  },
})

/**
 * A box whose parent isn't there stands at the top, or below a root that is there already. Whoever looks at his operators'
 * records has no use for searches.
 */
function toBoxOptions(boxes: readonly ListBox[], above?: ListBox) {
  const listed = boxes.filter(({ box_type }) => !unlistedTypes.includes(box_type))
  const ids = new Set(listed.map(({ box_id }) => box_id))
  const isTop = ({ box_id, parent_id = 0 }: ListBox) =>
    parent_id < 1 || parent_id === box_id || !ids.has(parent_id)
  const toOptions = (siblings: readonly ListBox[], root?: ListBox): OptionTreeNode[] =>
    siblings
      .filter((box) => root?.box_type !== 'bmOperator' || box.box_type !== 'bmQuery')
      .map((box) => {
        const below = listed.filter((other) => !isTop(other) && other.parent_id === box.box_id)
        const children = toOptions(below, root ?? box)
        const hasChild = children.length > 0 || (box.has_child && !below.length)
        // The root of the user's own searches only holds them.
        const canSelect = !!root || box.box_type !== 'bmQuery'
        return toBoxOption(box, { canSelect, hasChild, children })
      })
  return toOptions(listed.filter(isTop), above)
}
