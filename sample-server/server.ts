// A small ERP server with sample data: the app's peer in development and in tests.
import { once } from 'node:events'
import { readdir } from 'node:fs/promises'
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http'
import { buffer } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { WebSocketServer } from 'ws'
import {
  Refusal,
  refusalReply,
  type Area,
  type Exchange,
  type Handler,
  type Reply,
} from './calls.ts'
import { Store } from './store.ts'
import type { Language } from './texts.ts'

const apiBase = '/app/v1/'
const areasFolder = new URL('areas/', import.meta.url)

/** A request as tests see it: passwords and tokens stand as "***". */
interface ReceivedRequest {
  method: string
  /** "login" for /app/v1/login, and the whole path of what lies elsewhere: "/file/upload/2". */
  path: string
  headers: IncomingHttpHeaders
  /** What was sent as JSON. */
  body?: unknown
}

/** What goes wrong with the requests of one path. */
interface Disturbance {
  /** Milliseconds until the request is handled. */
  delay?: number
  /** The request is handled once this has come. */
  until?: Promise<void>
  /** The request is never answered. */
  hang?: boolean
  /** What is asked for is done, but nobody hears of it: the connection breaks, or another answer comes. */
  loseAnswer?: boolean
  /** With a status or a body, this is the answer. */
  status?: number
  body?: string
}

/** Without a port it takes any free one. */
export async function startSampleServer({ port = 0, host = '127.0.0.1' } = {}) {
  const store = new Store()
  const server = new SampleServer(store, await loadHandlers(store))
  await server.listen(port, host)
  return server
}

async function loadHandlers(store: Store): Promise<Map<string, Handler>> {
  const handlers = new Map<string, Handler>()
  for (const file of await readdir(areasFolder)) {
    const area: { default: (store: Store) => Area } = await import(new URL(file, areasFolder).href)
    for (const [path, handler] of Object.entries(area.default(store))) {
      if (handlers.has(path)) throw new Error(`${path} is answered by ${file} and by another area`)
      handlers.set(path, handler)
    }
  }
  return handlers
}

export class SampleServer {
  port = 0
  readonly requests: ReceivedRequest[] = []
  private disturbances = new Map<string, Disturbance>()
  private http = createServer((request, response) => void this.serve(request, response))
  private sockets = new WebSocketServer({
    noServer: true,
    verifyClient: ({ req }, decide) => this.admitSocket(req, decide),
  })

  constructor(
    readonly store: Store,
    private handlers: Map<string, Handler>,
  ) {
    this.http.on('upgrade', (request, socket, head) =>
      this.sockets.handleUpgrade(request, socket, head, (client) => {
        client.on('error', console.error)
        this.store.chat.connect(this.store.findCaller(tokenOf(request)), client)
      }),
    )
  }

  async listen(port: number, host: string) {
    await once(this.http.listen(port, host), 'listening')
    const address = this.http.address()
    if (address && typeof address === 'object') this.port = address.port
  }

  async close() {
    for (const socket of this.sockets.clients) socket.terminate()
    const closed = once(this.http, 'close')
    this.http.close()
    this.http.closeAllConnections()
    await closed
  }

  /** From now on the requests of the path go wrong; without a disturbance they go well again. */
  disturb(path: string, disturbance: Disturbance = {}) {
    this.disturbances.set(path, disturbance)
  }

  /** Keeps the requests of the path waiting until the function is called that this gives. */
  hold(path: string) {
    let release = () => {}
    this.disturb(path, { until: new Promise((resolve) => (release = resolve)) })
    return () => {
      this.disturb(path)
      release()
    }
  }

  private async serve(request: IncomingMessage, response: ServerResponse) {
    const received = this.record(request)
    const content = await buffer(request).catch(() => undefined)
    // The app gave up while it was sending.
    if (!content) return
    received.body = parseLoggedBody(request, content)

    const { delay, until, hang, status, body, loseAnswer } =
      this.disturbances.get(received.path) ?? {}
    if (hang) return
    await until
    if (delay) await pause(delay, undefined, { ref: false })
    const isAnswered = status !== undefined || body !== undefined
    const done =
      loseAnswer || !isAnswered ? await this.answer(received.path, request, content) : undefined
    if (loseAnswer && !isAnswered) return void response.destroy()
    const reply = done && !isAnswered ? done : { status, type: typeOf(body), content: body ?? '' }
    response
      .writeHead(reply.status ?? 200, {
        'content-type': reply.type,
        'content-length': Buffer.byteLength(reply.content),
        ...reply.headers,
      })
      .end(reply.content)
  }

  private async answer(path: string, request: IncomingMessage, content: Buffer): Promise<Reply> {
    const language = languageOf(request)
    const exchange: Exchange = {
      path,
      query: new URLSearchParams(request.url?.split('?')[1]),
      headers: request.headers,
      content,
      language,
      caller: () => Object.assign(this.store.findCaller(tokenOf(request)), { language }),
    }
    try {
      const handler = this.findHandler(path)
      if (!handler || handler.method !== request.method) throw unknownPath(path)
      return await handler.answer(exchange)
    } catch (error) {
      if (error instanceof Refusal) return refusalReply(error, language, error.code)
      console.error(error)
      const failure = new Refusal(500, { zh: '服务器内部错误', en: 'The server has failed' })
      return refusalReply(failure, language, failure.code)
    }
  }

  private findHandler(path: string): Handler | undefined {
    const folder = [...this.handlers.keys()].find(
      (key) => key.endsWith('/*') && path.startsWith(key.slice(0, -1)),
    )
    return this.handlers.get(path) ?? this.handlers.get(folder ?? '')
  }

  private admitSocket(
    request: IncomingMessage,
    decide: (accepted: boolean, status?: number, message?: string) => void,
  ) {
    const { path } = this.record(request)
    try {
      if (path !== 'ws/message') throw unknownPath(path)
      this.store.findCaller(tokenOf(request))
      decide(true)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      decide(false, error.code, error.text[languageOf(request)])
    }
  }

  private record(request: IncomingMessage): ReceivedRequest {
    const { method = '', url = '', headers } = request
    const path = url.split('?')[0] ?? ''
    const received: ReceivedRequest = {
      method,
      path: path.startsWith(apiBase) ? path.slice(apiBase.length) : path,
      headers: headers.token ? { ...headers, token: '***' } : headers,
    }
    this.requests.push(received)
    return received
  }
}

const typeOf = (answer = '') => (answer.startsWith('<') ? 'text/html' : 'application/json')

const tokenOf = ({ headers }: IncomingMessage) => `${headers.token ?? ''}`

const languageOf = ({ headers }: IncomingMessage): Language =>
  headers.language === 'en' ? 'en' : 'zh'

const unknownPath = (path: string) =>
  new Refusal(404, { zh: `没有接口 ${path}`, en: `There is no path ${path}` })

function parseLoggedBody({ headers }: IncomingMessage, content: Buffer): unknown {
  if (!headers['content-type']?.startsWith('application/json')) return undefined
  try {
    return JSON.parse(content.toString(), (name, value) =>
      /password|token/.test(name) ? '***' : value,
    )
  } catch {
    return undefined
  }
}
