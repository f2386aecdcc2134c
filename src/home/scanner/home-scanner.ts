/*
 * Puts together the tabs of the scan page and opens it. The product and sale tabs share one
 * builder, whose handler takes the scanned text to the module's quick search, limited to a single
 * field; the business card tab is built elsewhere.
 */
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { BillSearchRouteArgs } from '@/bills/model/route-args'
import { businessCardTab } from '@/crm/business-cards/business-cards'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { hasModuleRight, openModulePage } from '@/bills/registry/module-handlers'
import { openScanPage, type ScanResult, type ScanTab } from '@/scan/open'
import { showCenteredToast } from '@/ui/overlay'

/** Where a scanned code is looked for. */
function codeTabs(moduleId: number, title: string, fieldName: string): ScanTab[] {
  // An empty list lets the caller spread the result, so the tab simply falls away without the
  // right.
  if (!hasModuleRight(currentSession(), moduleId)) return []
  const handler = async ({ code }: ScanResult) => {
    const text = code?.text
    if (!text) return showCenteredToast(translateKey('common.result_empty'))
    const { quick_search } = billModuleEntry(moduleId).routes
    await openModulePage(quick_search, new BillSearchRouteArgs({ text, fieldName }))
  }
  return [{ title: translateKey(title), kind: 'scan', handler }]
}

/** Scans a product, a business card or a contract, as far as the user may look at them. */
export async function openHomeScanner() {
  const tabs = [
    ...codeTabs(moduleIds.product, 'public.scan_product', 'barcode'),
    businessCardTab(),
    ...codeTabs(moduleIds.sale, 'public.scan_order', 'ContractNo'),
  ]
  // A failure to open is logged, and the caller's promise still resolves.
  await openScanPage({ tabs }).catch(debugLog)
}
