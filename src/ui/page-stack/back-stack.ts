/** Something that the back key or the browser's back button closes: a page, a dialog, a sheet. */
interface BackLayer {
  /** Closes the layer, at once or later, or leaves it open. */
  leave(): unknown
}

/**
 * The open layers, lowest first, and the browser's history kept at the same height, so that one step back there
 * closes one layer here. The lowest history entry stays below the root screen: reaching it means back on the root.
 */
export class BackStack {
  /** What back does when no layer is open. */
  onRootBack: () => void = () => {}
  private layers: BackLayer[] = []
  private height = 0
  private syncing = false

  constructor(private readonly history: History = window.history) {}

  start() {
    this.history.replaceState({ height: 0 }, '')
    window.addEventListener('popstate', this.onPopState)
    void this.syncHistory()
  }

  /** Puts a layer on top; the answer takes it away again. */
  open(layer: BackLayer) {
    this.layers.push(layer)
    void this.syncHistory()
    return () => {
      const index = this.layers.indexOf(layer)
      if (index < 0) return
      this.layers.splice(index, 1)
      void this.syncHistory()
    }
  }

  /** One step back: the top layer closes if it agrees. */
  back() {
    const top = this.layers.at(-1)
    if (top) top.leave()
    else this.onRootBack()
  }

  private onPopState = (event: PopStateEvent) => {
    if (this.syncing) return
    const height = (event.state as { height?: number } | null)?.height ?? 0
    const steps = this.height - height
    this.height = height
    if (steps > 0) this.back()
    void this.syncHistory()
  }

  /** Closing one layer and opening the next in the same moment leaves the history alone. */
  private async syncHistory() {
    if (this.syncing) return
    this.syncing = true
    await Promise.resolve()
    while (this.height !== this.layers.length + 1) {
      const target = this.layers.length + 1
      if (this.height < target) {
        this.height += 1
        this.history.pushState({ height: this.height }, '')
        continue
      }
      const moved = new Promise((resolve) =>
        window.addEventListener('popstate', resolve, { once: true }),
      )
      this.history.go(target - this.height)
      await moved
      this.height = target
    }
    this.syncing = false
  }
}

export const backStack = new BackStack()
