import type { PageRoutes } from '@/ui/page-stack/pages'

// Each area keeps its routes in a file of its own, which holds nothing but names and imports.
const areas = import.meta.glob<{ routes: PageRoutes }>(
  ['../../*/routes.ts', '../../*/*/routes.ts'],
  {
    eager: true,
  },
)

export const routes: PageRoutes = Object.assign(
  {},
  ...Object.values(areas).map((area) => area.routes),
)

export const errorPage = () => import('./ErrorPage.vue')
