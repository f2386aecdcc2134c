import { Model } from '@/core/model'
import { onceFor } from '@/core/once'
import { preferences } from '@/platform/preferences'

/**
 * A tree in which one node is chosen. With a preference key the user can also make one the default. What lies below a
 * node may come only when that is first opened.
 */
export abstract class ChoiceTree<Node extends { children: Node[] }> extends Model {
  /** While the user chooses the default. */
  customising = false
  /** Those that show what lies below them. */
  private readonly opened = new Set<Node>()
  private readonly loads = new Map<Node, Promise<void>>()

  constructor(
    readonly roots: Node[],
    readonly preferenceKey = '',
  ) {
    super()
  }

  get all(): Node[] {
    const listAll = (nodes: Node[]): Node[] =>
      nodes.flatMap((node) => [node, ...listAll(node.children)])
    return listAll(this.roots)
  }

  /** From the top down, as far as they are not hidden below a closed one. */
  get shownRows() {
    const listFrom = (nodes: Node[], depth: number): { node: Node; depth: number }[] =>
      nodes.flatMap((node) => [
        { node, depth },
        ...(this.isOpen(node) ? listFrom(node.children, depth + 1) : []),
      ])
    return listFrom(this.roots, 0)
  }

  isOpen(node: Node) {
    return this.opened.has(node)
  }

  /** Shows what lies below. */
  async open(node: Node) {
    if (!node.children.length) await this.load(node)
    this.opened.add(node)
  }

  /** Shows what lies below, or hides it again. */
  async toggle(node: Node) {
    if (!this.opened.delete(node)) await this.open(node)
  }

  toggleCustomising(customising = !this.customising) {
    this.customising = customising
  }

  /** Answers false for a node that cannot be chosen. */
  async choose(node: Node) {
    const { customising, preferenceKey } = this
    this.customising = false
    this.select(node)
    if (!customising || !this.canBeDefault(node)) return true
    this.markDefault(node)
    if (preferenceKey) await preferences.set(preferenceKey, this.toStored(node))
    return true
  }

  /** Chooses the default that the user has made, as long as it is still offered. */
  async restoreDefault() {
    const text = this.preferenceKey && (await preferences.get(this.preferenceKey))
    const node = text ? await this.findStored(text) : undefined
    if (!node) return
    this.markDefault(node)
    this.select(node)
  }

  canBeDefault(_node: Node) {
    return true
  }

  protected abstract select(node: Node): void
  protected abstract markDefault(node: Node): void
  protected abstract toStored(node: Node): string
  protected abstract findStored(text: string): Promise<Node | undefined>

  /** Gets what lies below a node, once. */
  protected load(node: Node) {
    return onceFor(this.loads, node, () => this.loadBelow(node))
  }

  protected async loadBelow(_node: Node) {}
}
