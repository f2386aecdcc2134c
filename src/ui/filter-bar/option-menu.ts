import { Model } from '@/core/model'
import { preferences } from '@/platform/preferences'
import type { OptionTreeNode } from './option-tree'

/** A list of options, one of them chosen. With a preference key the user can also make one the default. */
export class OptionMenu extends Model {
  /** While the user chooses the default. */
  customising = false

  constructor(
    public options: OptionTreeNode[],
    readonly preferenceKey = '',
  ) {
    super()
  }

  get selected() {
    return this.options.find((option) => option.isSelected)
  }

  toggleCustomising() {
    this.customising = !this.customising
  }

  async choose(option: OptionTreeNode) {
    for (const other of this.options) other.isSelected = other === option
    if (!this.customising) return
    this.customising = false
    for (const other of this.options) other.isDefault = other === option
    if (this.preferenceKey) await preferences.set(this.preferenceKey, JSON.stringify(option))
  }
}
