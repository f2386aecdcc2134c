import { listMaps } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { loadCached } from '@/core/session/load-cached'
import type { FieldLock } from '@/bills/model/edit-rules'

/** What a company can switch on in its warehouses. */
export const warehouseParams = {
  lots: 600004,
  skus: 600005,
  /** Another way from purchases into the warehouse, where that isn't by notices. */
  secondWay: 620002,
  /** Warehouses are divided into places. */
  places: 630002,
  /** What comes in was announced by a notice. */
  notices: 630003,
} as const

/** Whether the company has switched a parameter on, where a wrong answer does harm: without one it fails. */
export async function readWarehouseParam(paramId: number) {
  const session = currentSession()
  const load = async () => {
    // A server that doesn't know them has none switched on.
    const options = { data: {}, notFoundIsError: false }
    const rows = await session.getPostDataList('store/parameter', options)
    // A server that says nothing is asked again.
    return rows && listMaps(rows)
  }
  const parameters = await loadCached('StoreConfig', load, session)
  const parameter = parameters?.find(({ param_id }) => param_id === paramId)
  return parameter?.param_value === '1'
}

/** The same for all else: what can't be asked is off; the user hears of a refusal. */
export async function isWarehouseParamOn(paramId: number) {
  try {
    return await readWarehouseParam(paramId)
  } catch (error) {
    debugLog('store/parameter: ', error)
    return false
  }
}

/** Only companies that use a parameter see what it is for. As long as there is no answer, those must not miss it. */
export const hiddenUnlessOn = (paramId: number, field: string): FieldLock => ({
  when: async () => !(await readWarehouseParam(paramId).catch(() => true)),
  fields: [field],
  hidden: true,
})
