import { inject, onScopeDispose, ref, watch, type InjectionKey } from 'vue'
import { today } from '@/core/dates/today'
import { onAppEvent } from '@/core/events'

const longAbsence = 300_000

/** Whether the part of the root screen that a component belongs to is the one that shows. */
export const shownKey: InjectionKey<() => boolean> = Symbol('shown')

/**
 * Runs when the user comes back after a longer time, from another tab or another app, and when a new day begins: what he
 * left open is old then.
 */
export function useReturns(renew: () => unknown, isShown = inject(shownKey, () => true)) {
  const returns = ref(0)
  onScopeDispose(onAppEvent('appLifecycleStateResumed', () => (returns.value += 1)))
  let leftAt = 0
  watch([isShown, today, returns], ([shown], [wasShown]) => {
    // What becomes old unseen is renewed when it is seen again.
    if (!shown) leftAt = wasShown ? Date.now() : 0
    else if (wasShown || Date.now() - leftAt > longAbsence) renew()
  })
}
