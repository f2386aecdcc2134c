import type { JsonMap } from '@/core/json'
import { Page, usePageModel } from '@/ui/page'

interface PartSource {
  load(parent?: JsonMap): Promise<unknown>
  reload(parent?: JsonMap): Promise<unknown>
}

/** What stands in one tab: got when it is first seen, whatever became of the others. */
class PagePart extends Page {
  constructor(
    private readonly source: PartSource,
    private readonly parent?: JsonMap,
  ) {
    super()
  }

  protected override async load() {
    const { source, parent } = this
    await (this.refreshing ? source.reload(parent) : source.load(parent))
  }
}

/** `parent`: the record of the part above whose part this is. */
export function usePart(source: PartSource, parent?: JsonMap) {
  return usePageModel(new PagePart(source, parent))
}
