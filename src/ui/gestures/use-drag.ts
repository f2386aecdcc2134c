export type DragDirection = 'left' | 'right' | 'up' | 'down'

/** A finger that draws something along a line: sideways, or up and down. */
export interface Drag {
  axis: 'x' | 'y'
  /** Px from where the finger came down; below 0 to the left or up. */
  distance: number
  /** Px away from the line, to either side. */
  drift: number
  /** Px a second when the finger lets go; below 0 to the left or up, 0 for one that rested. */
  speed: number
  /** The finger didn't let go: the system has taken it away, or a second one has come. */
  cancelled: boolean
}

interface DragOptions {
  /** Whether a drag that sets out there means something here. */
  takes(direction: DragDirection, event: UIEvent): boolean
  onMove(drag: Drag, event: UIEvent): void
  onRelease(drag: Drag): void
}

type Place = Pick<Touch, 'clientX' | 'clientY'>

/** A finger that moves less is still. */
const slop = 8
/** Px a second: faster, and a short way is enough. */
const flickSpeed = 300
const flickDistance = 25

/** Follows one finger. */
export function useDrag({ takes, onMove, onRelease }: DragOptions) {
  let start: (Place & { time: number }) | undefined
  let drag: Drag | undefined
  let speed = new DragSpeed()

  function press({ clientX, clientY }: Place, event: UIEvent) {
    // Nobody tells of the end when what the finger touched has gone meanwhile.
    end(event, { cancelled: true })
    start = { clientX, clientY, time: event.timeStamp }
  }

  function follow({ clientX, clientY }: Place, event: UIEvent) {
    if (!start) return
    const right = clientX - start.clientX
    const down = clientY - start.clientY
    drag ??= begin(right, down, event)
    if (!drag) return
    const [distance, drift] = drag.axis === 'x' ? [right, down] : [down, right]
    Object.assign(drag, { distance, drift: Math.abs(drift) })
    speed.add({ distance, time: event.timeStamp })
    onMove(drag, event)
  }

  function begin(right: number, down: number, event: UIEvent): Drag | undefined {
    if (!start || Math.hypot(right, down) < slop) return undefined
    const axis = Math.abs(right) > Math.abs(down) ? 'x' : 'y'
    if (!takes(directionOf(axis, axis === 'x' ? right : down), event)) {
      start = undefined
      return undefined
    }
    speed = new DragSpeed()
    speed.add({ distance: 0, time: start.time })
    return { axis, distance: 0, drift: 0, speed: 0, cancelled: false }
  }

  function end({ timeStamp }: UIEvent, { cancelled = false } = {}) {
    const ended = drag
    start = undefined
    drag = undefined
    if (ended) onRelease({ ...ended, speed: speed.at(timeStamp), cancelled })
  }

  function cancel(event: PointerEvent) {
    if (event.isPrimary) end(event, { cancelled: true })
  }

  function capture({ currentTarget, pointerId }: PointerEvent) {
    if (currentTarget instanceof Element) currentTarget.setPointerCapture(pointerId)
  }

  return {
    /** Knows the mouse too. Where the browser may scroll, it takes the pointer away as soon as it does. */
    byPointer: {
      pointerdown(event: PointerEvent) {
        if (!event.isPrimary || event.button) return
        press(event, event)
        // A mouse leaves a narrow handle sooner than it drags. What lies inside would miss its click.
        if (event.target === event.currentTarget) capture(event)
      },
      pointermove(event: PointerEvent) {
        if (!event.isPrimary) return
        follow(event, event)
        if (drag) capture(event)
      },
      pointerup: (event: PointerEvent) => event.isPrimary && end(event),
      pointercancel: cancel,
      // A mouse can get away before it draws anything, and be let go elsewhere.
      pointerleave: cancel,
    },
    /** For what also scrolls. */
    byTouch: {
      touchstart(event: TouchEvent) {
        const [finger, second] = event.touches
        if (second) end(event, { cancelled: true })
        else if (finger) press(finger, event)
      },
      touchmove(event: TouchEvent) {
        const [finger] = event.touches
        if (finger) follow(finger, event)
      },
      touchend: (event: TouchEvent) => end(event),
      touchcancel: (event: TouchEvent) => end(event, { cancelled: true }),
    },
  }
}

/**
 * Where a finger sends what it has drawn, if it has drawn it farther than `way` or flicked it. Flicking it back takes the
 * drag back.
 */
export function swipeOf({ axis, distance, speed, cancelled }: Drag, way: number) {
  const isFlick = Math.abs(speed) > flickSpeed
  if (cancelled || Math.abs(distance) <= (isFlick ? flickDistance : way)) return undefined
  if (isFlick && speed < 0 !== distance < 0) return undefined
  return directionOf(axis, distance)
}

function directionOf(axis: Drag['axis'], distance: number): DragDirection {
  if (axis === 'x') return distance < 0 ? 'left' : 'right'
  return distance < 0 ? 'up' : 'down'
}

interface Move {
  distance: number
  time: number
}

/** How fast a finger moves, from what it did just now. */
export class DragSpeed {
  private moves: Move[] = []

  add(move: Move) {
    this.moves = [...this.recent(move.time), move]
  }

  /** Px a second; 0 for a finger that rested before it left the screen. */
  at(time: number) {
    const moves = this.recent(time)
    const first = moves[0]
    const last = moves.at(-1)
    if (!first || !last || first === last) return 0
    const speed = ((last.distance - first.distance) / (last.time - first.time)) * 1000
    return Math.abs(speed) < 50 ? 0 : speed
  }

  private recent(now: number) {
    return this.moves.filter(({ time }) => now - time < 100)
  }
}
