import { ModuleEntryHandler, registerModuleHandler } from '@/bills/registry/module-handlers'
import { pages } from '@/ui/page-stack/pages'
import { FILES } from './boxes'

/** Elsewhere the library is only searched. */
class FileModuleHandler extends ModuleEntryHandler {
  override get canQuickSearch() {
    return true
  }

  override async openQuickSearch() {
    const { askForFileSearch } = await import('./search')
    const criteria = await askForFileSearch()
    if (criteria) await pages.push('/file', { criteria })
  }
}

registerModuleHandler(FILES, new FileModuleHandler())
