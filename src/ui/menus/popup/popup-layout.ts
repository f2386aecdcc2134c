interface Size {
  width: number
  height: number
}

interface Box extends Size {
  left: number
  top: number
}

const arrowSize = 10
const sideMargin = 10
/** What a long menu leaves free between itself and the screen's edge. */
const edgeMargin = 40

/**
 * Where a popup and its arrow lie: below an anchor in the upper half of the screen, above one in the lower half, and
 * centred on it as far as the screen's sides allow. `gap` below 0 lets the popup cover part of the anchor.
 */
export function placePopup(anchor: Box, popupWidth: number, gap: number, screen: Size) {
  const middle = anchor.left + anchor.width / 2
  const centred = middle - popupWidth / 2
  const left = Math.max(sideMargin, Math.min(centred, screen.width - sideMargin - popupWidth))
  const arrowLeft = middle - arrowSize / 2 - left
  // The arrow points at the anchor, never past its middle.
  const distance = Math.max(gap, -anchor.height / 2) + arrowSize
  const lowerEdge = anchor.top + anchor.height + distance
  const above = lowerEdge > screen.height / 2
  const start = above ? screen.height - anchor.top + distance : lowerEdge
  // Over a high picture it covers as much as it needs for half of the screen.
  const edge = gap < 0 ? Math.min(start, screen.height / 2) : start
  return { above, left, edge, arrowLeft, maxHeight: screen.height - edge - edgeMargin }
}
