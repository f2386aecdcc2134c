import { openSelectionSheet, type SelectionSheetOptions } from '@/ui/sheets'
import { listSessionUserScopes } from './member-scope'
import { localizedMemberName } from './organization'

interface ManagedUserOptions extends Pick<SelectionSheetOptions, 'initialKeys' | 'allowEmpty'> {
  title: string
  /** Without one: everybody whom the signed-in user manages. */
  moduleId?: number
}

/** Lets the user choose among himself and those whom he manages. */
export function pickManagedUser({ title, moduleId }: ManagedUserOptions) {
  return openSelectionSheet(toOptions(moduleId), { title, confirmSingle: true })
}

export function pickManagedUsers({ moduleId, ...options }: ManagedUserOptions) {
  return openSelectionSheet(toOptions(moduleId), { ...options, multiSelect: true })
}

const toOptions = (moduleId?: number) =>
  listSessionUserScopes(moduleId).map(({ opCode, opName, englishName }) => ({
    key: opCode,
    text: localizedMemberName({ name: opName, englishName }),
  }))
