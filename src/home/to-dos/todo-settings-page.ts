import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { ArrangementPage } from '../arrangement/arrangement-page'
import {
  loadTodoItemCounts,
  loadTodoItemNames,
  loadTodoItemSettings,
  putInOrder,
  saveTodoItemSetting,
  type TodoItemRow,
} from './todo-items'

export class TodoSettingsPage extends ArrangementPage<TodoItemRow> {
  protected readonly savedEvent = 'agencySetting'

  private readonly session = currentSession()

  /** What the device has kept can be put in order while the server still tells what is new. */
  protected override async load() {
    this.items = await loadTodoItemSettings(this.session)
    const update = this.update()
    if (this.items.length) update.catch(debugLog)
    else await update
  }

  private async update() {
    const named = await loadTodoItemNames(this.session)
    if (!named.length) return
    // A caption may have changed there, and is what the home page shows. The order doesn't need it.
    const count = await loadTodoItemCounts(this.session).catch(debugLog)
    const known = count ? named.map(count) : named
    // One that the user is just dragging stays the same.
    const items = known.map((item) => {
      const shown = this.items.find(({ id }) => id === item.id)
      return shown ? Object.assign(shown, item) : item
    })
    this.items = putInOrder(items, this.items)
  }

  protected store() {
    return saveTodoItemSetting(this.session, this.items)
  }
}
