/** Something that the back key or the browser's back button closes: a page, a dialog, a sheet. */
interface BackLayer {
  /** Closes the layer, at once or later, or leaves it open. */
  leave(): unknown
}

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
  /** Since the history was last in step there was a web page within a page. */
  private framed = false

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
    if (this.syncing) return
    // A busy browser tells of two quick steps at once.
    const steps = this.height - historyHeight()
    this.height = historyHeight()
    for (let step = 0; step < steps; step += 1) this.back()
    void this.syncHistory()
  }

  /** Closing one layer and opening the next in the same moment leaves the history alone. */
  private async syncHistory() {
    // The page that closes takes its frame along, but not the steps that were made in there.
    this.framed ||= document.querySelector('iframe') !== null
    if (this.syncing) return
    this.syncing = true
    await Promise.resolve()
    let missed = 0
    while (this.height !== this.layers.length + 1) {
      const target = this.layers.length + 1
      if (this.height < target) {
        this.height += 1
        history.pushState({ height: this.height }, '')
      } else {
        await moveHistory(target - this.height, this.framed ? 300 : 5000)
        this.height = historyHeight()
        // The user has gone back at the same time.
        missed += Math.max(target - this.height, 0)
      }
    }
    this.syncing = false
    this.framed = false
    for (; missed > 0; missed -= 1) this.back()
  }
}

function historyHeight() {
  return (history.state as { height?: number } | null)?.height ?? 0
}

/**
 * Waits until the browser has told of the step, which a busy one does late. Only a step that belongs to a web page within
 * a page goes untold: then nobody waits for it longer than a moment.
 */
function moveHistory(steps: number, patience: number) {
  return new Promise<void>((resolve) => {
    window.addEventListener('popstate', () => resolve(), { once: true })
    setTimeout(resolve, patience)
    history.go(steps)
  })
}

export const backStack = new BackStack()
