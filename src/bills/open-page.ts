import { pages } from '@/ui/page-stack/pages'
import type { BillModule, ModuleRoutes } from './model/module'

/** Opens a page of a module, if it has such a page. */
export async function openPageOf(
  { routes, toRouteArgs }: Pick<BillModule, 'routes' | 'toRouteArgs'>,
  page: keyof ModuleRoutes,
  args: unknown,
) {
  const route = routes[page]
  if (route) await pages.push(route, toRouteArgs ? toRouteArgs(args) : args)
}
