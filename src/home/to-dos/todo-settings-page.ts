import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { ArrangementPage } from '../arrangement/arrangement-page'
import {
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
    const known = await loadTodoItemNames(this.session)
    // One that the user is just dragging stays the same.
    const items = known.map((item) => {
      const shown = this.items.find(({ id }) => id === item.id)
      return shown ? Object.assign(shown, item) : item
    })
    if (items.length) this.items = putInOrder(items, this.items)
  }

  protected store() {
    return saveTodoItemSetting(this.session, this.items)
  }
}
