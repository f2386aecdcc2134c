import { currentSession } from './user-session'

/** Asks the server once for what all pages share, however many ask at the same time. No answer is asked for again. */
export function loadCached<Value>(
  key: string,
  load: () => Promise<Value>,
  { cache } = currentSession(),
) {
  const known = cache.getCachedValue<Promise<Value>>(key)
  if (known) return known
  const loading = load()
  const forget = () => cache.forgetCachedValue(key)
  loading.then((value) => value ?? forget(), forget)
  cache.putCachedValue(key, loading)
  return loading
}
