import { ModuleEntryHandler, registerModuleHandler } from '@/modules/registry/module-handlers'
import { pages } from '@/ui/page-stack/pages'
import { newAgendaRecord } from './agenda-record'

const AGENDA = 12

/** Everybody has an agenda; from elsewhere one only adds to it. */
class AgendaModuleHandler extends ModuleEntryHandler {
  override get canAdd() {
    return true
  }

  override async add() {
    await pages.push('/agenda/edit', newAgendaRecord())
  }
}

registerModuleHandler(AGENDA, new AgendaModuleHandler())
