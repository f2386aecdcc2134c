import { Model } from '@/core/model'
import type { PagedRows } from '@/ui/lists/paged-rows'
import type { LibraryFile } from '../library-file'

/** Goes through directories, each of which the list then shows. */
export class DirectoryBrowser extends Model {
  /** From the top down to the one that is open. */
  path: readonly LibraryFile[] = []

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
    return this.list.restart()
  }
}
