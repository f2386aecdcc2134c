import { shallowRef } from 'vue'

/** A button behind a row. */
export interface SwipeAction {
  title: string
  /** Marks what cannot be undone. */
  dangerous?: boolean
  /** Marks what takes the row out of sight only. */
  hides?: boolean
  /** The first tap shows this question in the button, the second one runs the action. */
  confirmText?: string
  /** Runs when the row closes. */
  action?: () => unknown
}

/** The one row whose buttons are shown. */
export const openRow = shallowRef<symbol>()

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

interface Move {
  x: number
  time: number
}

/** How fast a finger moves, from what it did just now. */
export class DragSpeed {
  private moves: Move[] = []

  add(move: Move) {
    this.moves = [...this.recent(move.time), move]
  }

  /** Pixels a second; 0 for a finger that rested before it left the screen. */
  at(time: number) {
    const moves = this.recent(time)
    const first = moves[0]
    const last = moves.at(-1)
    if (!first || !last || first === last) return 0
    const speed = ((last.x - first.x) / (last.time - first.time)) * 1000
    return Math.abs(speed) < 50 ? 0 : speed
  }

  private recent(now: number) {
    return this.moves.filter(({ time }) => now - time < 100)
  }
}
