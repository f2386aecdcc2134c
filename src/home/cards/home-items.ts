import { listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import {
  getPermittedModuleHandler,
  hasModuleRight,
  showNotYetOpen,
  type ModuleEntryHandler,
} from '@/modules/registry/module-handlers'
import { preferences } from '@/platform/preferences'

/** Records of a module that the home page counts: something to do, or to be warned of. */
export interface HomeItem {
  id: number
  module_id: number
  label: string
  count?: number
}

export function parseHomeItem({ id, module_id, label, count }: JsonMap): HomeItem {
  return {
    id: Number(id ?? 0),
    module_id: Number(module_id ?? 0),
    label: textOf(label),
    ...(count !== undefined && { count: Math.trunc(Number(count)) || 0 }),
  }
}

/** Those whose modules the user may use. */
export function permittedRows(rows: readonly JsonMap[]) {
  const session = currentSession()
  return rows.filter(({ module_id }) => hasModuleRight(session, Number(module_id ?? 0)))
}

export async function openHomeItem(
  { module_id }: HomeItem,
  open: (handler: ModuleEntryHandler) => Promise<void>,
) {
  const handler = getPermittedModuleHandler(module_id)
  if (handler) await open(handler)
  else showNotYetOpen()
}

/** What was kept on the device, for all of its users. */
export async function readStoredRows(key: string): Promise<JsonMap[]> {
  try {
    return permittedRows(listMaps(JSON.parse((await preferences.get(key)) ?? '[]')))
  } catch {
    return []
  }
}

export async function storeRows(key: string, rows: readonly JsonMap[]) {
  if (rows.length) await preferences.set(key, JSON.stringify(rows))
  else await preferences.remove(key)
}
