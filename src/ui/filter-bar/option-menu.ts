/*
 * Keeps the choice and the default as flags on the options themselves, so changing either walks
 * the whole tree and clears the flag elsewhere.
 */
import { parseJsonMap } from '@/core/json'
import { ChoiceTree } from './choice-tree'
import type { OptionTreeNode } from './option-tree'

/** Options, which may have others below them, and the chosen one. */
export class OptionMenu extends ChoiceTree<OptionTreeNode> {
  get options() {
    return this.roots
  }

  get selected() {
    return this.all.find((option) => option.isSelected)
  }

  protected findOption(value: unknown) {
    return this.all.find((option) => option.value === value)
  }

  /** Only one at a time. */
  protected select(option: OptionTreeNode) {
    for (const other of this.all) other.isSelected = other === option
  }

  protected markDefault(option: OptionTreeNode) {
    for (const other of this.all) other.isDefault = other === option
  }

  protected toStored(option: OptionTreeNode) {
    return JSON.stringify(option)
  }

  /**
   * Only the stored `value` is used to find the option among the present ones; if none has it,
   * `restoreDefault` leaves the selection alone.
   */
  protected async findStored(text: string) {
    return this.findOption(parseJsonMap(text)?.value)
  }
}
