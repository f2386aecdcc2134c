/** The tabs of the home page. */
export type TabBarNav = 'workspace' | 'modules' | 'message' | 'person'

/** The shown tab was tapped twice in a row: its page may scroll to the top or reload. */
export class TabBarNavDoubleTap {
  constructor(readonly tab: TabBarNav) {}
}
