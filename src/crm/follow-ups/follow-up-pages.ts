import { defineComponent, h, type Component } from 'vue'
import { localizeServerText } from '@/core/translations'
import { BillEditRouteArgs, BillViewRouteArgs } from '@/bills/model/route-args'
import ListPageStart from '@/ui/lists/ListPageStart.vue'
import { Page, usePageModel } from '@/ui/page'
import { getOrCreateTrackingModule, type FollowUpModule } from './follow-up-module'

/** Which kind it is, what that is called, and what the page shows of it. */
export type FollowUpRouteArgs = readonly [trackId: number, trackName?: string, args?: unknown]

class FollowUpPage extends Page {
  module: FollowUpModule | undefined

  constructor(private readonly trackId: number) {
    super()
  }

  protected override async load() {
    this.module = await getOrCreateTrackingModule(this.trackId)
  }
}

/** `view`: one of the framework's pages, here for the kind of follow-up that it is opened with. */
export const followUpPage = (view: Component) =>
  defineComponent({
    props: { args: { type: Array, required: true } },
    setup(props) {
      const [trackId, title = '', args] = props.args as unknown as FollowUpRouteArgs
      const page = usePageModel(new FollowUpPage(trackId))
      return () =>
        page.module
          ? h(view, { module: page.module, args: toEditArgs(args) })
          : h(ListPageStart, { page, title: localizeServerText(title) })
    },
  })

/** A follow-up has one page, which also shows what nobody may change. */
const toEditArgs = (args: unknown) =>
  args instanceof BillViewRouteArgs ? new BillEditRouteArgs(args.billId, args.opener) : args
