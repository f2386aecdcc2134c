import { inject, type InjectionKey } from 'vue'

export const panelTitleKey: InjectionKey<string> = Symbol('panel title')

/** The id for the element that names the dialog or sheet around the calling component. */
export function usePanelTitleId() {
  return inject(panelTitleKey, undefined)
}
