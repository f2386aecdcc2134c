import { reactive } from 'vue'

/** Base of everything a screen shows and changes: its plain fields redraw the screens that read them. */
export abstract class Model {
  constructor() {
    // The constructors of the subclasses go on with the reactive object as `this`.
    return reactive(this) as this
  }
}
