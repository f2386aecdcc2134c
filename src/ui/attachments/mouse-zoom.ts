import { Model } from '@/core/model'

const LARGEST = 10
/** So many pixels a hand may move during a click. */
const STEADY = 4

/** How a mouse enlarges a picture and moves it: the control that shows the pictures hears fingers only. */
export class MouseZoom extends Model {
  private scale = 1
  private x = 0
  private y = 0
  /** Where the picture would lie if the mouse were at the corner of the screen. */
  private hold: { x: number; y: number } | undefined
  /** The click that follows only ends the drag. */
  wasDragged = false

  /** `findPicture`: the one that is shown, in the middle of its frame. */
  constructor(private readonly findPicture: () => HTMLElement | null | undefined) {
    super()
  }

  get style() {
    return { '--scale': this.scale, '--x': `${this.x}px`, '--y': `${this.y}px` }
  }

  reset() {
    this.scale = 1
    this.x = this.y = 0
    this.hold = undefined
  }

  /** What lies under the mouse stays there. */
  turnWheel({ clientX, clientY, deltaY }: WheelEvent) {
    const frame = this.findPicture()?.parentElement?.getBoundingClientRect()
    if (!frame) return
    const before = this.scale
    this.scale = clamp(before * Math.exp(-deltaY / 400), 1, LARGEST)
    const ratio = this.scale / before
    const x = clientX - frame.left - frame.width / 2
    const y = clientY - frame.top - frame.height / 2
    this.moveTo(x - (x - this.x) * ratio, y - (y - this.y) * ratio)
  }

  press({ pointerType, button, clientX, clientY }: PointerEvent) {
    this.wasDragged = false
    if (pointerType === 'mouse' && !button) {
      this.hold = { x: this.x - clientX, y: this.y - clientY }
    }
  }

  drag({ buttons, clientX, clientY }: PointerEvent) {
    // It may have been released outside of the window.
    if (!buttons) this.hold = undefined
    if (!this.hold) return
    const x = this.hold.x + clientX
    const y = this.hold.y + clientY
    this.wasDragged ||= Math.hypot(x - this.x, y - this.y) > STEADY
    if (this.wasDragged) this.moveTo(x, y)
  }

  /** The picture leaves no room beside it that it could fill. */
  private moveTo(x: number, y: number) {
    const picture = this.findPicture()
    const frame = picture?.parentElement
    if (!frame) return
    const { scale } = this
    const limitX = Math.max(0, (picture.offsetWidth * scale - frame.clientWidth) / 2)
    const limitY = Math.max(0, (picture.offsetHeight * scale - frame.clientHeight) / 2)
    // The control itself begins a long picture at its top, and moves one by fingers.
    const { m41, m42 } = new DOMMatrix(getComputedStyle(picture).transform)
    this.x = clamp(x + scale * m41, -limitX, limitX) - scale * m41
    this.y = clamp(y + scale * m42, -limitY, limitY) - scale * m42
  }
}

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)
