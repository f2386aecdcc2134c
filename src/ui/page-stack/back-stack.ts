/** Something that the back key or the browser's back button closes: a page, a dialog, a sheet. */
interface BackLayer {
  /** Closes the layer, at once or later, or leaves it open. */
  leave(): unknown
}

const LATEST_NEWS = 2000

/**
 * The open layers, lowest first, and the browser's history kept at the same height, so that one step back there
 * closes one layer here. The lowest history entry stays below the root screen: reaching it means back on the root.
 */
class BackStack {
  /** What back does when no layer is open. */
  onRootBack: () => void = () => {}
  /** What back does while a job runs: it never leaves the page that waits for it. */
  held: (() => void) | false = false
  private layers: BackLayer[] = []
  private height = 0
  private syncing = false
  /** The steps back that nobody but this class has asked for. A busy browser tells of them late. */
  private readonly ownSteps: ReturnType<typeof setTimeout>[] = []

  start() {
    history.replaceState({ height: 0 }, '')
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
    if (this.held) return this.held()
    const top = this.layers.at(-1)
    if (top) top.leave()
    else this.onRootBack()
  }

  private onPopState = () => {
    const ownStep = this.ownSteps.shift()
    clearTimeout(ownStep)
    if (this.syncing) return
    const steps = this.height - historyHeight()
    this.height = historyHeight()
    if (steps > 0 && ownStep === undefined) this.back()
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
        history.pushState({ height: this.height }, '')
      } else {
        await this.moveHistory(target - this.height)
        this.height = historyHeight()
      }
    }
    this.syncing = false
  }

  /** A step that belongs to a web page within a page goes untold: nobody waits for it longer than a moment. */
  private moveHistory(steps: number) {
    const forget = () => this.ownSteps.splice(this.ownSteps.indexOf(step), 1)
    const step = setTimeout(forget, LATEST_NEWS)
    this.ownSteps.push(step)
    return new Promise<void>((resolve) => {
      window.addEventListener('popstate', () => resolve(), { once: true })
      setTimeout(resolve, 300)
      history.go(steps)
    })
  }
}

function historyHeight() {
  return (history.state as { height?: number } | null)?.height ?? 0
}

export const backStack = new BackStack()
