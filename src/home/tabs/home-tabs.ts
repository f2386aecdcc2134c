import { fireAppEvent } from '@/core/events'
import { TabBarNavDoubleTap, type TabBarNav } from '@/core/events/tab-bar-nav'
import { Model } from '@/core/model'
import { pages } from '@/ui/page-stack/pages'
import { DoubleTap } from '@/ui/tabs/double-tap'

interface HomeTab {
  nav: TabBarNav
  picture: string
  label: string
  /** Route name of the page that the tab hosts. */
  route: string
  /** Title of the bar that the home page puts above the hosted page, if that draws none itself. */
  title?: string
}

export const homeTabs: HomeTab[] = [
  { nav: 'workspace', picture: 'workspace', label: 'home.workspace', route: '/workspace' },
  { nav: 'modules', picture: 'module', label: 'public.module', route: '/modules' },
  {
    nav: 'message',
    picture: 'message',
    label: 'public.message',
    route: '/message',
    title: 'public.message',
  },
  {
    nav: 'person',
    picture: 'profile',
    label: 'home.profile',
    route: '/profile',
    title: 'home.my_profile',
  },
]

export class HomeTabBar extends Model {
  current: TabBarNav = 'workspace'
  private readonly taps = new DoubleTap<TabBarNav>()

  tap(tab: TabBarNav) {
    if (this.taps.isSecond(tab)) fireAppEvent(new TabBarNavDoubleTap(tab))
    if (tab === this.current) return
    pages.dropRequests()
    this.current = tab
  }
}
