import { currentSession } from '@/core/session'
import { ArrangementPage } from '../arrangement/arrangement-page'
import {
  loadTodoItemNames,
  loadTodoItemSettings,
  saveTodoItemSetting,
  type TodoItemRow,
} from './todo-items'

export class TodoSettingsPage extends ArrangementPage<TodoItemRow> {
  protected readonly savedEvent = 'agencySetting'

  protected override async load() {
    this.items = await loadTodoItemNames(currentSession(), await loadTodoItemSettings())
  }

  protected store() {
    return saveTodoItemSetting(this.items)
  }
}
