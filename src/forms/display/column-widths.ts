import { locale } from '@/core/translations'
import { dictionaryKind } from '@/dict/dictionary-kinds'
import type { FieldDefinition } from '../fields/definition'
import type { FieldType } from '../fields/types'

const USUAL_WIDTH = 200

const typeWidths: Partial<Record<FieldType, number>> = { ftBool: 80, ftInt: 120, ftImage: 80 }

/** What a column of the field needs in a table of records. */
export function preferredFieldWidth(field: FieldDefinition | undefined) {
  if (!field) return 0
  if (field.dict_name) {
    const { width = USUAL_WIDTH, isOfSystem } = dictionaryKind(field.dict_name)
    // "United Kingdom" needs more room than "英国".
    return isOfSystem && locale.languageCode === 'en' ? USUAL_WIDTH : width
  }
  if (field.fieldType === 'ftDateTime') return field.editorType === 'etDateTime' ? 250 : 125
  return typeWidths[field.fieldType] ?? USUAL_WIDTH
}

/** What its title needs to stand on one line, about: Chinese characters are as wide as they are high. */
export function titleWidth(title: string) {
  return [...title].reduce((width, letter) => width + (letter > 'ÿ' ? 14 : 8.5), 24)
}

/** Shares the width among the columns; none gets less than it needs, up to half the screen. */
export function computeGridColumnWidths(
  preferred: readonly number[],
  { available, screenWidth }: { available: number; screenWidth: number },
) {
  const share = available / preferred.length
  return preferred.map((width) => Math.max(share, Math.min(width, screenWidth / 2)))
}
