/*
 * Registers the handler for the product module under its id and adds one tile action, which scans
 * a code and opens what it finds.
 */
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { BillModuleHandler, registerModuleHandler } from '@/bills/registry/module-handlers'

class ProductModuleHandler extends BillModuleHandler {
  override get tileActions(): readonly ActionMenuEntry[] {
    // The search page is imported only when the action is used, so registering doesn't load it.
    const action = async () => (await import('./product-search-page')).scanCodeAndOpenResult()
    return [{ title: translateKey('public.scan_it'), image: 'scan', action: () => void action() }]
  }
}

registerModuleHandler(
  moduleIds.product,
  new ProductModuleHandler(billModuleEntry(moduleIds.product)),
)
