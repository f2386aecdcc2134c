import { watch } from 'vue'
import { debugLog } from '@/core/log'
import { workspaceModuleTable } from '@/bills/registry/catalogue'
import { pages } from '@/ui/page-stack/pages'

/** 0 for pages that belong to no module with records. */
function moduleIdOf(page: string) {
  const isItsPage = (entry: (typeof workspaceModuleTable)[number]) =>
    'routes' in entry && Object.values(entry.routes).includes(page)
  return workspaceModuleTable.find(isItsPage)?.module_id ?? 0
}

/** Writes to the debug log which page is entered and left, and how long it stayed. */
export function logPageVisits() {
  const visits = new Map<number, { name: string; enteredAt: number }>()
  watch(
    () => pages.open.map(({ id, name }) => ({ id, name })),
    (open) => {
      for (const { id, name } of open) {
        if (visits.has(id)) continue
        visits.set(id, { name, enteredAt: Date.now() })
        debugLog(`进入${name}页面`)
      }
      for (const [id, { name, enteredAt }] of visits) {
        if (open.some((page) => page.id === id)) continue
        visits.delete(id)
        const duration = Math.trunc((Date.now() - enteredAt) / 1000)
        debugLog(`离开${name}页面`, `本次总共停留${duration}秒`, {
          page_name: name,
          duration,
          module_id: moduleIdOf(name),
        })
      }
    },
  )
}
