export { asExclamation, asQuestion, withCaption, withinSentence, withVerb } from './captions'
export { formatText } from './format-text'
export {
  areServerTextsReady,
  isTranslationPackListEmpty,
  loadTranslationPacks,
  setServerTranslationPacks,
  localizeServerText,
} from './packs'
export {
  isTextOfKey,
  loadLocalization,
  locale,
  localeCode,
  replaceModuleNames,
  translateKey,
  type Locale,
} from './tables'
