import { shallowReactive, type Component } from 'vue'
import { useGlobalZIndex } from 'vant/es/composables/use-global-z-index'
import { Model } from '@/core/model'
import { rememberFocus } from '@/ui/overlay/focus'
import { backStack } from '@/ui/page-stack/back-stack'
import { leaveGuarded, pages, type Guarded } from '@/ui/page-stack/pages'

export interface PanelOptions {
  /** Also decides whether a sheet can be drawn down. */
  closeOnOutsideTap?: boolean
  /** False for what has to be answered: neither the back key nor Escape takes it away. */
  closeOnBack?: boolean
  /** CSS lengths; percentages are of the screen. Without a height the content decides. */
  height?: string
  maxHeight?: string
}

type PanelContent = Pick<Panel, 'kind' | 'component' | 'props' | 'options'>

/** A component that lies above the page it was opened from. */
export interface Panel extends Guarded {
  id: number
  kind: 'dialog' | 'sheet' | 'side'
  component: Component
  props: object
  options: PanelOptions
  /** The page below; undefined: the root screen. */
  pageId: number | undefined
  zIndex: number
  close: (result?: unknown) => void
  /** Closes by the back key, Escape or a tap outside, if the panel lets them. */
  leave: () => unknown
}

class PanelStack extends Model {
  open = shallowReactive<Panel[]>([])
  private nextId = 1

  /** The one that can be used. */
  get top() {
    return this.open.findLast((panel) => this.isShown(panel))
  }

  /** The panels below a page that was opened later wait unseen until it closes. */
  isShown(panel: Panel) {
    return panel.pageId === pages.open.at(-1)?.id
  }

  show(content: PanelContent) {
    return new Promise<unknown>((resolve) => {
      const returnFocus = rememberFocus()
      const panel: Panel = {
        ...content,
        id: this.nextId++,
        pageId: pages.open.at(-1)?.id,
        // Counted together with the popups of the control library: what opens last lies on top.
        zIndex: useGlobalZIndex(),
        close: (result) => {
          const index = this.open.indexOf(panel)
          if (index < 0) return
          this.open.splice(index, 1)
          release()
          void returnFocus()
          resolve(result)
        },
        leave: () =>
          panel.options.closeOnBack !== false && leaveGuarded(panel, () => panel.close()),
      }
      const release = backStack.open(panel)
      this.open.push(panel)
    })
  }

  /** A page that closes takes its panels with it. */
  closeOrphans() {
    const pageIds = new Set(pages.open.map((page) => page.id))
    const orphans = this.open.filter(({ pageId }) => pageId !== undefined && !pageIds.has(pageId))
    for (const panel of orphans) panel.close()
  }
}

export const panels = new PanelStack()
