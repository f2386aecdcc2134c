import { translateKey } from '@/core/translations'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { BillModuleHandler, registerModuleHandler } from '@/bills/registry/module-handlers'

const PRODUCTS = 501

class ProductModuleHandler extends BillModuleHandler {
  override get tileActions(): readonly ActionMenuEntry[] {
    const action = async () => (await import('./product-search-page')).scanCodeAndOpenResult()
    return [{ title: translateKey('public.scan_it'), image: 'scan', action: () => void action() }]
  }
}

registerModuleHandler(PRODUCTS, new ProductModuleHandler(billModuleEntry(PRODUCTS)))
