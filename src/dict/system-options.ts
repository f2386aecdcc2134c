import { translateKey } from '@/core/translations'
import { dictionaryCache } from './dictionary-cache'

const OPTIONS = 'DictSysOption'

/** A numbered setting of the system; 0 where it is not set. */
export async function readSystemOption(number: number) {
  const options = await dictionaryCache().loadDictionary(OPTIONS)
  if (!options) throw new Error(translateKey('common.dictionary_not_found', OPTIONS))
  return Number.parseInt(options.getDictionaryValueByKey(`${number}`) ?? '0', 10) || 0
}

/** A numbered parameter of the modules; empty where it is not set. */
export async function readModuleParameter(number: number) {
  const parameters = await dictionaryCache().loadDictionary('DictModuleParameter')
  return parameters?.getDictionaryValueByKey(`${number}`) ?? ''
}
