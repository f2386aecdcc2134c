/*
 * Lists the units in which goods are counted or measured, each under a short code with its name in
 * Chinese and English.
 */
import type { Text } from '../texts.ts'

export interface Unit {
  code: string
  name: Text
}

export const units: Unit[] = [
  { code: 'PC', name: { zh: '个', en: 'piece' } },
  { code: 'SET', name: { zh: '套', en: 'set' } },
  { code: 'PAIR', name: { zh: '双', en: 'pair' } },
  { code: 'BOX', name: { zh: '盒', en: 'box' } },
  { code: 'CTN', name: { zh: '箱', en: 'carton' } },
  { code: 'ROLL', name: { zh: '卷', en: 'roll' } },
  { code: 'KG', name: { zh: '千克', en: 'kilogram' } },
  { code: 'M', name: { zh: '米', en: 'metre' } },
]
