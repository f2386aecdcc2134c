import { parseJsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { preferences } from '@/platform/preferences'
import type { OptionTreeNode } from './option-tree'

/**
 * Options, which may have others below them, and the chosen one. With a preference key the user can also make one the
 * default.
 */
export class OptionMenu extends Model {
  /** While the user chooses the default. */
  customising = false
  /** Those that show what lies below them. */
  private readonly opened = new Set<OptionTreeNode>()

  constructor(
    public options: OptionTreeNode[],
    readonly preferenceKey = '',
  ) {
    super()
  }

  get selected() {
    return listAll(this.options).find((option) => option.isSelected)
  }

  /** From the top down, as far as they are not hidden below a closed one. */
  get shownOptions() {
    const listFrom = (options: OptionTreeNode[], depth: number): ShownOption[] =>
      options.flatMap((option) => [
        { option, depth },
        ...(this.isOpen(option) ? listFrom(option.children, depth + 1) : []),
      ])
    return listFrom(this.options, 0)
  }

  isOpen(option: OptionTreeNode) {
    return this.opened.has(option)
  }

  /** Shows what lies below, or hides it again. */
  async toggle(option: OptionTreeNode) {
    if (!this.opened.delete(option)) this.opened.add(option)
  }

  toggleCustomising() {
    this.customising = !this.customising
  }

  async choose(option: OptionTreeNode) {
    this.select(option)
    if (!this.customising) return
    this.customising = false
    for (const other of listAll(this.options)) other.isDefault = other === option
    if (this.preferenceKey) await preferences.set(this.preferenceKey, this.toStored(option))
  }

  /** Chooses the default that the user has made, as long as it is still offered. */
  async restoreDefault() {
    const text = this.preferenceKey && (await preferences.get(this.preferenceKey))
    if (!text) return
    const option = this.findOption(this.readStored(text))
    if (!option) return
    option.isDefault = true
    this.select(option)
  }

  protected findOption(value: unknown) {
    return listAll(this.options).find((option) => option.value === value)
  }

  /** Only one at a time. */
  protected select(option: OptionTreeNode) {
    for (const other of listAll(this.options)) other.isSelected = other === option
  }

  protected toStored(option: OptionTreeNode) {
    return JSON.stringify(option)
  }

  /** The value of the option that was stored. */
  protected readStored(text: string): unknown {
    return parseJsonMap(text)?.value
  }
}

interface ShownOption {
  option: OptionTreeNode
  depth: number
}

const listAll = (options: OptionTreeNode[]): OptionTreeNode[] =>
  options.flatMap((option) => [option, ...listAll(option.children)])
