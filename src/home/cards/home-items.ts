import { listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession, type UserSession } from '@/core/session'
import { hasModuleRight } from '@/bills/registry/module-handlers'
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
    ...(count !== undefined && count !== null && { count: Math.trunc(Number(count)) || 0 }),
  }
}

/** Those whose modules the user may use. */
export function permittedRows<Row extends { module_id?: unknown }>(rows: readonly Row[]) {
  const session = currentSession()
  return rows.filter(({ module_id }) => hasModuleRight(session, Number(module_id ?? 0)))
}

/** What the device keeps for the user of this session alone. */
export async function readStoredRows(session: UserSession, setting: string): Promise<JsonMap[]> {
  const text = await preferences.get(session.preferenceKey(setting))
  try {
    return permittedRows(listMaps(JSON.parse(text ?? '[]')))
  } catch {
    return []
  }
}

export async function storeRows(session: UserSession, setting: string, rows: readonly JsonMap[]) {
  const key = session.preferenceKey(setting)
  if (rows.length) await preferences.set(key, JSON.stringify(rows))
  else await preferences.remove(key)
}
