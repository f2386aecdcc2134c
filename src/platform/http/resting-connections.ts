import type { HttpConnection } from './connection'

const MOST = 6
const LONGEST_REST = 60_000
/** Whatever lies between may have forgotten a connection that rests for longer, without a word to either side. */
const SURE_REST = 4000

interface Resting {
  origin: string
  connection: HttpConnection
  since: number
  end: ReturnType<typeof setTimeout>
}

const resting = new Set<Resting>()
let isAllowed = true

/** The connection that was used last of those that rest at a server. `isSure`: it will hardly have died since. */
export function takeRestingConnection({ origin }: URL) {
  const found = [...resting].findLast((other) => other.origin === origin)
  if (!found) return undefined
  clearTimeout(found.end)
  resting.delete(found)
  return { connection: found.connection, isSure: Date.now() - found.since < SURE_REST }
}

/** Keeps a connection for the next request, for as long as the server's "Keep-Alive" allows; otherwise closes it. */
export function restConnection({ origin }: URL, connection: HttpConnection, keepAlive: string) {
  const [, seconds = Infinity] = /timeout=(\d+)/i.exec(keepAlive) ?? []
  const rest = Math.min(Number(seconds) * 1000, LONGEST_REST)
  if (!isAllowed || !rest || resting.size === MOST) return connection.close()
  const finish = () => {
    clearTimeout(kept.end)
    if (resting.delete(kept)) connection.close()
  }
  const kept = { origin, connection, since: Date.now(), end: setTimeout(finish, rest) }
  resting.add(kept)
  // Whatever comes now is no answer to anything: the server hangs up.
  void connection.listen().then(finish)
}

/** In the background the system takes connections away without a word, so none may rest there. */
export function allowRestingConnections(allowed: boolean) {
  isAllowed = allowed
  if (allowed) return
  for (const { connection, end } of resting) {
    clearTimeout(end)
    connection.close()
  }
  resting.clear()
}
