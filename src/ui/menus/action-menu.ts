import { translateKey } from '@/core/translations'

/** One entry of a menu: popup, grid or sheet. */
export interface ActionMenuEntry {
  /** In the language in use, or as the server sends it. */
  title: string
  action?: () => void
  /** A glyph's name. */
  icon?: string
  /** A packaged one-colour picture in place of the glyph. */
  image?: string
  /** Marks what cannot be undone. */
  dangerous?: boolean
}

/** `title`: a translation key. */
export const menuEntry = (title: string, icon: string, action: () => unknown): ActionMenuEntry => ({
  title: translateKey(title),
  icon,
  action: () => void action(),
})
