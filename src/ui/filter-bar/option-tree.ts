import { isJsonMap } from '@/core/json'

/** One option of a filter or a tree; it is also stored as JSON in the user's settings. */
export interface OptionTreeNode {
  name: string | null
  value: unknown
  extra: unknown
  isSelected: boolean
  canSelect: boolean
  hasChild: boolean
  isDefault: boolean
  children: OptionTreeNode[]
}

/** An option that can be chosen, with what differs from the usual. */
export function createOptionTreeNode(values: Partial<OptionTreeNode>): OptionTreeNode {
  return {
    name: null,
    value: null,
    extra: null,
    isSelected: false,
    canSelect: true,
    hasChild: false,
    isDefault: false,
    children: [],
    ...values,
  }
}

/** Reads a stored option; throws a TypeError when it is none. */
export function parseOptionTreeNode(map: unknown): OptionTreeNode {
  if (!isJsonMap(map)) throw new TypeError('an option is no map')
  const { name = null, value = null, extra = null, children } = map
  if (name !== null && typeof name !== 'string')
    throw new TypeError('the name of an option is no text')
  if (children != null && !Array.isArray(children)) {
    throw new TypeError('the children of an option are no list')
  }
  const readFlag = (key: string) => {
    const flag = map[key]
    if (typeof flag !== 'boolean') throw new TypeError(`${key} of an option is no truth value`)
    return flag
  }
  return {
    name,
    value,
    extra,
    isSelected: readFlag('isSelected'),
    canSelect: readFlag('canSelect'),
    hasChild: readFlag('hasChild'),
    isDefault: readFlag('isDefault'),
    children: (children ?? []).map(parseOptionTreeNode),
  }
}
