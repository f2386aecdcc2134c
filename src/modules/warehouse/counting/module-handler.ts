/*
 * Registers the handler for the counting module, so that its tile offers the same two stock copy
 * entries as the list's add menu.
 */
import { moduleIds } from '@/core/module-ids'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { BillModuleHandler, registerModuleHandler } from '@/bills/registry/module-handlers'
import { stockCopyMenu } from './copy-menu'

class CountingModuleHandler extends BillModuleHandler {
  override get tileActions() {
    return stockCopyMenu()
  }
}

registerModuleHandler(
  moduleIds.counting,
  new CountingModuleHandler(billModuleEntry(moduleIds.counting)),
)
