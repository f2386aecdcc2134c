import { currentSession, type UserSession } from '@/core/session'
import { replaceModuleNames } from '@/core/translations'
import { dictionaryCache } from './dictionary-cache'

const moduleKeys: Record<string, string> = {
  100: 'customer',
  200: 'mail',
  701: 'file',
  400: 'express',
  501: 'product',
  1600: 'quotation',
  1700: 'sale',
  1801: 'task',
  1802: 'inquireTask',
  2101: 'purchase',
  2000: 'production',
  2400: 'inspection',
  3001: 'shipment',
  3101: 'declaration',
  3202: 'payment',
  3102: 'settlement',
  3207: 'fee',
  3208: 'payable',
  3209: 'receivables',
  4100: 'inquire',
  6321: 'warehouse_inspection',
  6312: 'warehouse_inbound_purchase',
  6311: 'warehouse_inbound_produce',
  6315: 'warehouse_inspection_inbound',
  6316: 'warehouse_inbound_other',
  6331: 'warehouse_outbound_sale',
  6332: 'warehouse_outbound_produce',
  6334: 'warehouse_outbound_other',
  6351: 'warehouse_movement',
  6361: 'warehouse_counting',
  6371: 'warehouse_check',
  3000: 'shipmentPlan',
  5500: 'sampleNotify',
  3800: 'sample',
  4101: 'inquireGen',
}

/** Shows the company's own names of the modules, which exist in Chinese only. */
export async function applyServerModuleNames(session: UserSession) {
  const dictionary = await dictionaryCache(session).loadDictionary('DictModules')
  if (!dictionary || session !== currentSession()) return
  replaceModuleNames(
    Object.fromEntries(
      dictionary.items.flatMap(({ key, value }) => {
        const caption = moduleKeys[key]
        return caption && value ? [[caption, value]] : []
      }),
    ),
  )
}

/** A numbered setting of the system; 0 where it is not set. */
export async function readSystemOption(number: number) {
  const options = await dictionaryCache().loadDictionary('DictSysOption')
  if (!options) throw new Error('DictSysOption is missing')
  return Number.parseInt(options.getDictionaryValueByKey(`${number}`) ?? '0', 10) || 0
}

/** A numbered parameter of the modules; empty where it is not set. */
export async function readModuleParameter(number: number) {
  const parameters = await dictionaryCache().loadDictionary('DictModuleParameter')
  return parameters?.getDictionaryValueByKey(`${number}`) ?? ''
}
