import { Model } from '@/core/model'
import { pause } from '@/core/pause'
import type { PagedRows } from '@/ui/lists/paged-rows'
import type { LibraryFile } from '../library-file'

/** Goes through directories, each of which the list then shows. */
export class DirectoryBrowser extends Model {
  /** From the top down to the one that is open. */
  path: readonly LibraryFile[] = []
  /** For a moment after each step: the second of two quick taps is not meant for what has come under the finger. */
  hasJustMoved = false

  constructor(private readonly list: PagedRows<LibraryFile>) {
    super()
  }

  get current() {
    return this.path.at(-1)
  }

  /** 0 at the top. */
  get currentId() {
    return this.current?.id ?? 0
  }

  enter(directory: LibraryFile) {
    return this.show([...this.path, directory])
  }

  goUp() {
    return this.show(this.path.slice(0, -1))
  }

  goToTop() {
    return this.show([])
  }

  private show(path: readonly LibraryFile[]) {
    this.path = path
    void this.holdTaps()
    return this.list.restart()
  }

  private async holdTaps() {
    this.hasJustMoved = true
    await pause(300)
    this.hasJustMoved = false
  }
}
