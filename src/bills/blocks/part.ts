import { Page, usePageModel } from '@/ui/page'

/** What stands in one tab: got when it is first seen, whatever became of the others. */
class PagePart extends Page {
  constructor(
    private readonly first: () => Promise<unknown>,
    private readonly again: () => Promise<unknown>,
  ) {
    super()
  }

  protected override async load() {
    await (this.refreshing ? this.again() : this.first())
  }
}

/** `again`: how the user gets it anew, where that differs. */
export function usePart(first: () => Promise<unknown>, again = first) {
  return usePageModel(new PagePart(first, again))
}
