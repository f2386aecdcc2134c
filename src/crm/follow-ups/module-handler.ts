/*
 * Importing this module registers a handler that opens a single follow-up by pushing the edit page
 * with the arguments for its kind and record.
 */
import { moduleIds } from '@/core/module-ids'
import { BillViewRouteArgs, type RecordListener } from '@/bills/model/route-args'
import { ModuleEntryHandler, registerModuleHandler } from '@/bills/registry/module-handlers'
import { pages } from '@/ui/page-stack/pages'
import type { FollowUpRouteArgs } from './follow-up-pages'

/** The approval centre leads here; all else begins with a kind of follow-up. */
class FollowUpHandler extends ModuleEntryHandler {
  override async openRecord(id: number, trackId = -1, opener?: RecordListener) {
    // A call without `trackId` gets -1 and opens nothing, while kind 0 passes.
    if (id < 1 || trackId < 0) return
    const args: FollowUpRouteArgs = [trackId, '', new BillViewRouteArgs(id, opener)]
    await pages.push('/tracking/edit', args)
  }
}

registerModuleHandler(moduleIds.followUp, new FollowUpHandler())
