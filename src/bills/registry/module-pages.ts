import { defineComponent, h, type Component } from 'vue'
import type { BillModule } from '../model/module'

interface ModulePage {
  default: Component
}

/** One of the framework's pages for one module; both come when the page is first opened. */
export function modulePage(
  loadPage: () => Promise<ModulePage>,
  loadModule: () => Promise<{ default: BillModule }>,
) {
  return async () => {
    const [page, { default: module }] = await Promise.all([loadPage(), loadModule()])
    return { default: defineComponent(() => () => h(page.default, { module })) }
  }
}
