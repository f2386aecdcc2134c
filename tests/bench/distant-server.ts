import { once } from 'node:events'
import { connect, createServer, type Socket } from 'node:net'

/** Milliseconds that bytes are under way, there as well as back. */
const WAY = 100

/** Stands before a server on this machine and makes it as far away as one on a mobile network; answers its port. */
export async function startDistantServer(port: number) {
  const server = createServer((client) => {
    const target = connect(port, '127.0.0.1')
    // A connection takes a way there and back before it can be used; here it stands at once.
    const usableAt = Date.now() + 2 * WAY
    passOn(client, target, () => Math.max(usableAt, Date.now()) + WAY)
    passOn(target, client, () => Date.now() + WAY)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (!address || typeof address === 'string') throw new Error('no port')
  return { port: address.port, close: () => void server.close() }
}

function passOn(from: Socket, to: Socket, arrival: () => number) {
  const later = (work: () => void) => setTimeout(work, arrival() - Date.now())
  from.on('data', (bytes) => later(() => to.writable && to.write(bytes)))
  from.on('end', () => later(() => to.end()))
  from.on('close', () => later(() => to.destroy()))
  from.on('error', () => {})
}
