/*
 * Offers file search outside the library: importing this registers the handler, and criteria the
 * user confirms open a results page.
 */
import { moduleIds } from '@/core/module-ids'
import { ModuleEntryHandler, registerModuleHandler } from '@/bills/registry/module-handlers'
import { pages } from '@/ui/page-stack/pages'

/** Elsewhere the library is only searched. */
class FileModuleHandler extends ModuleEntryHandler {
  override get canQuickSearch() {
    return true
  }

  override async openQuickSearch() {
    // Loaded only when a search starts, so registering doesn't pull in the form.
    const { askForFileSearch } = await import('./search')
    const criteria = await askForFileSearch()
    if (criteria) await pages.push('/file', { criteria })
  }
}

registerModuleHandler(moduleIds.file, new FileModuleHandler())
