import { pages } from '@/ui/page-stack/pages'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'

/** What is counted is a copy of the stock: to make one, and to look at those that there are. */
export const stockCopyMenu = (): ActionMenuEntry[] => [
  menuEntry('warehouse.inventory_copy_library', 'content_copy', () =>
    pages.push('/warehouse/counting/copy'),
  ),
  menuEntry('warehouse.copy_library_management', 'inventory', () =>
    pages.push('/warehouse/counting/manager/list'),
  ),
]
