import { translateKey } from './tables'

/** "Released: 2026-12-31", with the colon of the language in use. */
export function withCaption(captionKey: string, value: unknown) {
  return translateKey(captionKey) + translateKey('public.colon') + String(value ?? '')
}

/** "Save anyway?", with the mark of the language in use. */
export const asQuestion = (text: string) => text + translateKey('public.question_mark')

/** "Done!", with the mark of the language in use. */
export const asExclamation = (text: string) => text + translateKey('public.exclamation_mark')

/** What is done with what: "Add " and "Sales contract" are "Add sales contract"; "VAT invoice" keeps its capitals. */
export function withVerb(verbKey: string, object: string) {
  return (
    translateKey(verbKey) + object.replace(/^\p{Lu}(?=\p{Ll})/u, (letter) => letter.toLowerCase())
  )
}
