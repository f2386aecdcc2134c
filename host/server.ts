import { once } from 'node:events'
import { readFile, stat } from 'node:fs/promises'
import { createServer } from 'node:http'
import { extname, join, resolve, sep } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { PresetServer } from '../src/platform/preset-servers.ts'
import { isHashed } from './hashed-files.ts'
import { attachStreams, isMeantForUs } from './stream-bridge.ts'

interface HostOptions {
  /** The folder of the built app. */
  root: string
  /** 0: any free one. */
  port: number
  /** The servers that the app offers at its first start. */
  servers?: PresetServer[]
}

/** Serves the built app to this machine's browsers and lends its pages this machine's sockets. */
export async function startHost({ root, port, servers = [] }: HostOptions) {
  const readAppFile = appFiles(resolve(root), servers)
  const server = createServer(async (request, response) => {
    if (!isMeantForUs(request)) return response.writeHead(403).end()
    if (request.method !== 'GET' && request.method !== 'HEAD') return response.writeHead(405).end()
    const [address = ''] = (request.url ?? '').split('?')
    const path = address === '/' ? '/index.html' : address
    const file = await readAppFile(path).catch(() => undefined)
    if (!file) return response.writeHead(404).end()

    const packed = /\bgzip\b/.test(request.headers['accept-encoding'] ?? '') && file.packed
    response.writeHead(200, {
      'content-type': types[extname(path)] ?? 'application/octet-stream',
      'cache-control': isHashed(path) ? 'public, max-age=31536000, immutable' : 'no-cache',
      vary: 'accept-encoding',
      // Framed by a foreign page, the app would take the clicks that its user means for that page.
      'content-security-policy': "frame-ancestors 'self'",
      ...(packed && { 'content-encoding': 'gzip' }),
    })
    response.end(packed || file.content)
  })
  const bridge = attachStreams(server)
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  return {
    port: typeof address === 'object' && address ? address.port : port,
    async close() {
      for (const page of bridge.clients) page.terminate()
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  }
}

const types: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/** Reads the files under `root` and keeps them, packed too; fails for what isn't there. */
function appFiles(root: string, servers: PresetServer[]) {
  const files = new Map<string, { content: Buffer; packed: Buffer }>()

  return async (address: string) => {
    const path = join(root, decodeURIComponent(address))
    if (!path.startsWith(root + sep)) throw new Error('outside of the app')
    // A new build replaces files under the eyes of the host.
    const key = `${path} ${(await stat(path)).mtimeMs}`
    const kept = files.get(key)
    if (kept) return kept

    let content = await readFile(path)
    if (path === join(root, 'index.html')) {
      content = Buffer.from(withPresetServers(content.toString(), servers))
    }
    const file = { content, packed: await promisify(gzip)(content) }
    files.set(key, file)
    return file
  }
}

/** The page finds them by `presetServers()`. */
export function withPresetServers(html: string, servers: PresetServer[]) {
  const content = JSON.stringify(servers).replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)
  return html.replace('</head>', () => `<meta name="preset-servers" content="${content}" /></head>`)
}
