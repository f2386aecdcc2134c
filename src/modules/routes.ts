import type { PageRoutes } from '@/ui/page-stack/pages'
import { modulePage } from './registry/module-pages'

const listPage = () => import('@/bills/list/BillListPage.vue')

export const routes: PageRoutes = {
  '/sale': { page: modulePage(listPage, () => import('./sale')) },
}
