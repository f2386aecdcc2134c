import { translateKey } from './tables'

/** "Released: 2026-12-31", with the colon of the language in use. */
export function withCaption(captionKey: string, value: unknown) {
  return translateKey(captionKey) + translateKey('public.colon') + String(value ?? '')
}

/** "Save anyway?", with the mark of the language in use. */
export const asQuestion = (text: string) => text + translateKey('public.question_mark')

/** "Done!", with the mark of the language in use. */
export const asExclamation = (text: string) => text + translateKey('public.exclamation_mark')

/** A caption that goes on with a sentence: "Sales contract" is "sales contract"; "VAT invoice" keeps its capitals. */
export const withinSentence = (caption: string) =>
  caption.replace(/^\p{Lu}(?=\p{Ll})/u, (letter) => letter.toLowerCase())

/** What is done with what: "Add " and "Sales contract" are "Add sales contract". */
export const withVerb = (verbKey: string, object: string) =>
  translateKey(verbKey) + withinSentence(object)
