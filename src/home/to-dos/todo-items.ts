import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { HomeCard } from '../cards/home-card'
import {
  openHomeItem,
  parseHomeItem,
  permittedRows,
  readStoredRows,
  storeRows,
  type HomeItem,
} from '../cards/home-items'

const SETTING = 'todo_item_setting'

/** What waits for the user in a module. */
export interface TodoItemRow extends HomeItem {
  kind: number | undefined
  icon_class: string
  /** One of the module pictures. */
  icon_name: string
}

function parseTodoItem(row: JsonMap): TodoItemRow {
  const { kind, icon_class, icon_name } = row
  return {
    ...parseHomeItem(row),
    kind: typeof kind === 'number' ? kind : undefined,
    icon_class: textOf(icon_class),
    icon_name: textOf(icon_name),
  }
}

/** The items as the user has put them, and as they were last called. */
export const loadTodoItemSettings = async () => (await readStoredRows(SETTING)).map(parseTodoItem)

export function saveTodoItemSetting(items: readonly TodoItemRow[]) {
  const kept = items.map((item) => ({ ...item, code_point: null, count: undefined }))
  return storeRows(SETTING, kept)
}

/** What the server has for the user, in his order; what is new comes last. */
export async function loadTodoItemNames(session: UserSession, order: readonly HomeItem[]) {
  const rows = await session.loadDataList('workspace/get-todo-items-name')
  const places = new Map(order.map(({ id }, index) => [id, index]))
  const placeOf = ({ id }: HomeItem) => places.get(id) ?? order.length
  return permittedRows(rows)
    .map(parseTodoItem)
    .toSorted((a, b) => placeOf(a) - placeOf(b))
}

export class TodoCard extends HomeCard {
  items: readonly TodoItemRow[] = []

  protected async load() {
    const order = await loadTodoItemSettings()
    if (!this.isFilled && order.length) this.show(order)
    const items = await loadTodoItemNames(this.session, order)
    if (!order.length) await saveTodoItemSetting(items)
    const before = new Map(this.items.map(({ id, count }) => [id, count]))
    this.show(items.map((item) => ({ ...item, count: before.get(item.id) })))
    const rows = await this.session.loadDataList('workspace/get-todo-items')
    const counted = new Map(rows.map((row) => [Number(row.id), row]))
    this.show(
      items.map((item) => {
        const { icon_name } = item
        return parseTodoItem({ ...item, ...counted.get(item.id), icon_name })
      }),
    )
  }

  private show(items: readonly TodoItemRow[]) {
    this.items = items
    this.isFilled = true
  }
}

export async function openTodoItem(item: TodoItemRow) {
  if ((item.count ?? 0) < 0) return
  await openHomeItem(item, (handler) => handler.openTodoItem(item))
}
