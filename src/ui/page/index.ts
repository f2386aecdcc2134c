import { onUnmounted } from 'vue'
import { debugLog, logMessage } from '@/core/log'
import { Model } from '@/core/model'
import { RequestError } from '@/core/requests'
import { reasonOf } from '@/core/text'
import { reportCrash } from '@/platform/crash-reports'
import { showFailure } from '@/ui/overlay'

type LoadState = 'loading' | 'ready' | 'failed'

/** Base of what a page shows and changes. */
export abstract class Page extends Model {
  loadState: LoadState = 'loading'
  loadError = ''
  refreshing = false
  refreshFailed = false
  private readonly life = new AbortController()
  private starts = 0

  /** Handed to requests that nobody needs once the page has closed. */
  get signal() {
    return this.life.signal
  }

  /** What comes late changes nothing any more: no message, no next step. */
  get closed() {
    return this.life.signal.aborted
  }

  /** Gets what the page needs before it can show anything. */
  protected async load(): Promise<void> {}

  async start() {
    this.starts += 1
    const { starts } = this
    this.loadState = 'loading'
    try {
      await this.load()
      // Something else is on its way by now.
      if (starts === this.starts) this.loadState = 'ready'
    } catch (error) {
      // A refresh may have brought it meanwhile.
      if (this.closed || starts !== this.starts || this.loadState === 'ready') return
      debugLog(error)
      this.loadError = reasonOf(error)
      this.loadState = 'failed'
      void logMessage(this.loadError, error instanceof Error ? error.stack : undefined)
      // What the server refused is no fault of the app.
      if (!(error instanceof RequestError)) reportCrash(error)
    }
  }

  /** Gets it anew; what is there stays until then, and also after a failure. */
  async refresh() {
    this.refreshing = true
    this.refreshFailed = false
    try {
      await this.load()
      this.loadState = 'ready'
    } catch (error) {
      this.refreshFailed = true
      debugLog(error)
      if (!this.closed) showFailure(error)
    }
    this.refreshing = false
  }

  /** Runs when the page has left the screen for good. */
  close() {
    this.life.abort()
  }
}

/** Ties a page's state to the life of the calling component. */
export function usePageModel<Model extends Page>(page: Model) {
  void page.start()
  onUnmounted(() => page.close())
  return page
}
