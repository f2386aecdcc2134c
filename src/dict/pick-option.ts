import type { JsonMap } from '@/core/json'

/** One of the choices that a picker offers. */
export interface PickOption {
  key: string
  text: string
  extra?: JsonMap
}
