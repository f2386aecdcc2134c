import { markRaw, shallowReactive, type Component } from 'vue'
import { Model } from '@/core/model'
import { backStack } from './back-stack'

type PageModule = { default: Component }

/** How a page is opened by name. */
export interface PageRoute {
  /** Loads the component. It gets the argument of the push as its property `args`. */
  page: () => Promise<PageModule>
  /** The class that the argument must have, exactly; without it every argument reaches the page. */
  args?: abstract new (...args: never[]) => object
}

export type PageRoutes = Record<string, PageRoute>

/** Runs before a page closes by the back key or its back button; false keeps it open. */
export type LeaveGuard = () => boolean | Promise<boolean>

/** What asks before it closes. */
export interface Guarded {
  guard?: LeaveGuard | undefined
  /** The guard still thinks. */
  leaving?: boolean
}

/** Closes something if its guard agrees, which is asked once at a time. */
export async function leaveGuarded(layer: Guarded, close: () => void) {
  if (layer.leaving) return
  layer.leaving = true
  try {
    if (!layer.guard || (await layer.guard())) close()
  } finally {
    layer.leaving = false
  }
}

export interface OpenPage extends Guarded {
  readonly id: number
  readonly name: string
  readonly component: Component
  readonly args: unknown
  /** Takes the page off the back stack and answers its opener. */
  finish(result: unknown): void
}

/** The pages that lie one above the other; the lowest lies on the root screen. */
class PageStack extends Model {
  open = shallowReactive<OpenPage[]>([])
  routes: PageRoutes = markRaw({})
  /** Loads the page that tells why a page cannot be shown; it gets a translation key as its argument. */
  errorPage: PageRoute['page'] = () => Promise.reject(new Error('no error page'))
  private nextId = 1
  /** What the user has asked for since he came to where he is. */
  private loading = new Set<string>()

  /** The uppermost page that isn't about to close. */
  private get staying() {
    return this.open.findLast(({ leaving }) => !leaving)
  }

  /** A page that the user has asked for is still to come. */
  get isLoading() {
    return this.loading.size > 0
  }

  /** Opens a page by its route name. The promise gives what the page is closed with. */
  async push<Result = unknown>(name: string, args?: unknown): Promise<Result | undefined> {
    // A second tap on what is already on its way.
    const { loading } = this
    if (loading.has(name)) return undefined
    loading.add(name)
    const opener = this.staying
    const loaded = await this.loadPage(name, args).finally(() => loading.delete(name))
    // The user has gone back or elsewhere meanwhile, or somebody else has signed in.
    if (opener !== this.staying || loading !== this.loading) return undefined
    return new Promise<Result | undefined>((resolve) => {
      const page: OpenPage = {
        id: this.nextId++,
        name,
        component: loaded.component,
        args: loaded.pageArgs,
        finish(result) {
          release()
          resolve(result as Result | undefined)
        },
      }
      const release = backStack.open({ leave: () => this.leave(page) })
      this.open.push(page)
    })
  }

  /** Closes a page if its guard agrees. */
  leave(page: OpenPage) {
    return leaveGuarded(page, () => this.close(page))
  }

  /** Closes a page, and what lies above it, without asking. */
  close(page: OpenPage, result?: unknown) {
    const index = this.open.indexOf(page)
    if (index < 0) return
    for (const closing of this.open.splice(index).toReversed()) {
      closing.finish(closing === page ? result : undefined)
    }
  }

  /** The user leaves what the root screen shows: pages that he has asked for there don't open any more. */
  dropRequests() {
    this.loading = new Set()
  }

  closeAll() {
    this.dropRequests()
    const lowest = this.open[0]
    if (lowest) this.close(lowest)
  }

  /** The component that a route name and an argument lead to; never fails for a wrong name or argument. */
  async loadPage(name: string, args: unknown) {
    const route = Object.hasOwn(this.routes, name) ? this.routes[name] : undefined
    const problem = !route
      ? 'home.page_does_not_exist'
      : route.args && (args as object | undefined)?.constructor !== route.args
        ? 'public.parameter_error'
        : undefined
    const load = route && !problem ? route.page : this.errorPage
    return { component: (await load()).default, pageArgs: problem ?? args }
  }
}

export const pages = new PageStack()
