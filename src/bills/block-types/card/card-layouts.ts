import { computed, ref } from 'vue'
import { translateKey } from '@/core/translations'
import type { BillBlock } from '../../model/bill-block'

/** How the fields of a card lie. What a bill costs shows twice where the company plans that: as it is, and as it should. */
export function useCardLayouts(block: BillBlock, use: 'view' | 'edit') {
  const hasBudget = ref(false)
  const chosen = ref(0)
  const income = computed(() => block.type.findOtherForms?.(block)?.[use].layout)
  const own = computed(() => block.forms[use].layout)
  return {
    chosen,
    tabs: computed(() =>
      hasBudget.value ? [translateKey('public.income'), translateKey('public.budget')] : [],
    ),
    layout: computed(() => (chosen.value ? own.value : (income.value ?? own.value))),
    async load() {
      hasBudget.value = (await block.kind.hasBudget?.(block)) ?? false
    },
  }
}
