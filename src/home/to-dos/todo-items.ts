import { inTurn } from '@/core/in-turn'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import type { UserSession } from '@/core/session'
import { openInModule } from '@/bills/registry/module-handlers'
import { HomeCard } from '../cards/home-card'
import {
  parseHomeItem,
  permittedRows,
  readStoredRows,
  storeRows,
  type HomeItem,
} from '../cards/home-items'

const SETTING = 'todo_item_setting'

/** What waits for the user in a module. */
export interface TodoItemRow extends HomeItem {
  kind: number
  icon_class: string
  /** One of the module pictures. */
  icon_name: string
}

function parseTodoItem(row: JsonMap): TodoItemRow {
  const { kind, icon_class, icon_name } = row
  return {
    ...parseHomeItem(row),
    kind: Number(kind ?? 0),
    icon_class: textOf(icon_class),
    icon_name: textOf(icon_name),
  }
}

/** The items as the user has put them, and as they were last called. */
export async function loadTodoItemSettings(session: UserSession) {
  return (await readStoredRows(session, SETTING)).map(parseTodoItem)
}

export function saveTodoItemSetting(session: UserSession, items: readonly TodoItemRow[]) {
  const kept = items.map((item) => ({ ...item, code_point: null, count: undefined }))
  return storeRows(session, SETTING, kept)
}

/** What the server has for the user; where it names nothing, what was stored stays. */
export async function loadTodoItemNames(session: UserSession) {
  return permittedRows(await session.loadDataList('workspace/get-todo-items-name')).map(
    parseTodoItem,
  )
}

/** Asks how much there is to do now. Answers the operation that adds it to an item. */
export async function loadTodoItemCounts(session: UserSession) {
  const rows = await session.loadDataList('workspace/get-todo-items')
  const counted = new Map(rows.map((row) => [Number(row.id), row]))
  return (item: TodoItemRow) => {
    const { icon_name } = item
    // Some servers leave all but the count empty.
    const told = Object.entries(counted.get(item.id) ?? {}).filter(([, value]) => textOf(value))
    return parseTodoItem({ ...item, count: undefined, ...Object.fromEntries(told), icon_name })
  }
}

/** As the user has put them; what is new comes last. */
export function putInOrder(items: readonly TodoItemRow[], order: readonly HomeItem[]) {
  const places = new Map(order.map(({ id }, index) => [id, index]))
  const placeOf = ({ id }: HomeItem) => places.get(id) ?? order.length
  return items.toSorted((a, b) => placeOf(a) - placeOf(b))
}

export class TodoCard extends HomeCard {
  items: readonly TodoItemRow[] = []

  protected async load() {
    const stored = await loadTodoItemSettings(this.session)
    if (stored.length) this.show(this.isFilled ? putInOrder(this.items, stored) : stored)
    const known = await loadTodoItemNames(this.session)
    // Meanwhile the user may have put them in order.
    const order = await loadTodoItemSettings(this.session)
    const items = known.length ? putInOrder(known, order) : order
    if (!order.length) saveTodoItemSetting(this.session, items).catch(debugLog)
    const before = new Map(this.items.map(({ id, count }) => [id, count]))
    this.show(items.map((item) => ({ ...item, count: before.get(item.id) })))
    await this.recount()
  }

  readonly recount = inTurn(async () => {
    const count = await loadTodoItemCounts(this.session)
    this.items = this.items.map(count)
  })

  private show(items: readonly TodoItemRow[]) {
    this.items = items
    this.isFilled = true
  }
}

export async function openTodoItem(item: TodoItemRow) {
  if ((item.count ?? 0) < 0) return
  await openInModule(item.module_id, (handler) => handler.openTodoItem(item))
}
