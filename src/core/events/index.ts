/** Events that carry nothing; every other event is an object of its own class. */
export type EventBusType =
  | 'appLifecycleStateResumed'
  | 'quickLaunchSetting'
  | 'agencySetting'
  | 'agendaChanged'

type EventClass<Event extends object> = abstract new (...args: never[]) => Event

interface Subscription {
  kind: EventBusType | EventClass<object>
  listener(event: never): void
}

const subscriptions = new Set<Subscription>()

/** Tells all who listen now. They hear of it soon after, in the order in which events were fired. */
export function fireAppEvent(event: EventBusType | object) {
  const kind = typeof event === 'object' ? event.constructor : event
  for (const subscription of subscriptions) {
    if (subscription.kind !== kind) continue
    queueMicrotask(() => {
      if (subscriptions.has(subscription)) subscription.listener(event as never)
    })
  }
}

/** Listens for one event type, exactly that one. The answer ends it. */
export function onAppEvent(kind: EventBusType, listener: () => void): () => void
export function onAppEvent<Event extends object>(
  kind: EventClass<Event>,
  listener: (event: Event) => void,
): () => void
export function onAppEvent(
  kind: Subscription['kind'],
  listener: Subscription['listener'],
): () => void {
  const subscription = { kind, listener }
  subscriptions.add(subscription)
  return () => void subscriptions.delete(subscription)
}
