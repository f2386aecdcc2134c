import { inject, onScopeDispose, ref, watch, type InjectionKey } from 'vue'
import { today } from '@/core/dates/today'
import { onAppEvent } from '@/core/events'

interface ReturnOptions {
  /** How long somebody must have been away, in milliseconds. */
  absence?: number
  isShown?: () => boolean
}

/** Whether the part of the root screen that a component belongs to is the one that shows. */
export const shownKey: InjectionKey<() => boolean> = Symbol('shown')

/**
 * Runs when the user comes back after a longer time, from another tab or another app, and when a new day begins: what he
 * left open is old then.
 */
export function useReturns(
  renew: () => unknown,
  { absence = 300_000, isShown = inject(shownKey, () => true) }: ReturnOptions = {},
) {
  const returns = ref(0)
  onScopeDispose(onAppEvent('appLifecycleStateResumed', () => (returns.value += 1)))
  let leftAt = 0
  watch([isShown, today, returns], ([shown], [wasShown]) => {
    // What becomes old unseen is renewed when it is seen again.
    if (!shown) leftAt = wasShown ? Date.now() : 0
    else if (wasShown || Date.now() - leftAt > absence) renew()
  })
}
