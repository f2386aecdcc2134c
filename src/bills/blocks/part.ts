import { Page, usePageModel } from '@/ui/page'

/** The signal ends what nobody waits for any more. */
type Load = (signal: AbortSignal) => Promise<unknown>

/** What stands in one tab: got when it is first seen, whatever became of the others. */
class PagePart extends Page {
  constructor(
    private readonly first: Load,
    private readonly again: Load,
  ) {
    super()
  }

  protected override async load() {
    await (this.refreshing ? this.again(this.signal) : this.first(this.signal))
  }
}

/** `again`: how the user gets it anew, where that differs. */
export function usePart(first: Load, again = first) {
  return usePageModel(new PagePart(first, again))
}
