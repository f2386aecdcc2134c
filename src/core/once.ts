interface Runs<Key, Value> {
  get(key: Key): Promise<Value> | undefined
  set(key: Key, run: Promise<Value>): unknown
  delete(key: Key): unknown
}

/** Runs an operation once for each key, however often it is asked for. After a failure the next call tries again. */
export function onceFor<Key, Value>(
  runs: Runs<Key, Value>,
  key: Key,
  operation: () => Promise<Value>,
): Promise<Value> {
  const known = runs.get(key)
  if (known) return known
  const run = operation()
  runs.set(key, run)
  run.catch(() => {
    if (runs.get(key) === run) runs.delete(key)
  })
  return run
}

/** Runs `load` when it is first asked; all who ask share its answer. A failure, or no answer, is asked for again. */
export function once<Value>(load: () => Promise<Value | undefined>) {
  let loading: Promise<Value | undefined> | undefined
  const forget = () => (loading = undefined)
  return () => {
    if (!loading) {
      loading = load()
      loading.then((value) => value ?? forget(), forget)
    }
    return loading
  }
}
