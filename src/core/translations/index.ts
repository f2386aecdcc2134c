export { formatText } from './format-text'
export {
  isTranslationPackListEmpty,
  loadTranslationPacks,
  setServerTranslationPacks,
  translateServerText,
} from './packs'
export {
  loadLocalization,
  locale,
  localeCode,
  replaceModuleNames,
  translateKey,
  type Locale,
} from './tables'
