import { dictionaryCache } from './dictionary-cache'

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
