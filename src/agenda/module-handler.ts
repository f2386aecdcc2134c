import { moduleIds } from '@/core/module-ids'
import { ModuleEntryHandler, registerModuleHandler } from '@/bills/registry/module-handlers'
import { pages } from '@/ui/page-stack/pages'
import { newAgendaRecord } from './agenda-record'

/** Everybody has an agenda; from elsewhere one only adds to it. */
class AgendaModuleHandler extends ModuleEntryHandler {
  override get canAdd() {
    return true
  }

  override async add() {
    await pages.push('/agenda/edit', newAgendaRecord())
  }
}

registerModuleHandler(moduleIds.agenda, new AgendaModuleHandler())
