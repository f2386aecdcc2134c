/** A button behind a row. */
export interface SwipeAction {
  title: string
  /** Marks what cannot be undone. */
  dangerous?: boolean
  /** Sets what is offered apart from its neighbours. */
  colour?: 'blue' | 'green' | 'orange' | 'red'
  /** The first tap shows this question in the button, the second one runs the action. */
  confirmText?: string
  /** Runs when the row closes. */
  action?: () => unknown
}

interface Release {
  /** How far the row lies to the left; never above 0. */
  offset: number
  /** Pixels a second; below 0 to the left. */
  speed: number
  /** Of all buttons. */
  width: number
}

/** Whether a row shows its buttons after the finger has let it go. */
export function opensOnRelease({ offset, speed, width }: Release) {
  if (!width) return false
  return speed ? speed < 0 : -offset >= width / 4
}
