import { parseDateTimeValue } from '@/core/dates'
import { isJsonMap, parseJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { pause } from '@/core/pause'
import { takeLeadingCharacters } from '@/core/text'
import { locale, translateKey } from '@/core/translations'
import {
  HttpError,
  multipartBody,
  sendHttp,
  type HttpRequest,
  type HttpResponse,
} from '@/platform/http'
import { readEnvelope, refusal, type PageCounts } from './envelope'
import { eitherSignal } from './either-signal'
import { RequestError, toRequestError } from './request-error'
import { withoutSecrets } from './secrets'

const API_PATH = '/app/v1/'
const REFRESH_PATH = 'token/refresh'
/** Those that work without a token, or judge the token that they are given. */
const SIGN_IN_PATHS = ['login', 'login-check', 'bind/request', REFRESH_PATH]
const TIMEOUT = 60_000
const UPLOAD_TIMEOUT = 300_000
/** Who has older data that serve as well doesn't wait longer for new ones. */
export const RENEWAL_TIMEOUT = 5000
/** So long the app waits for an answer without which it can't go on at all. */
export const START_TIMEOUT = 15_000
/** In which a server must be reached that the sign-in depends on. */
export const CONNECT_TIMEOUT = 3000
const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** So long nobody waits for a new token again as long as the old one is good. */
const EXCHANGE_PAUSE = 5 * MINUTE
const UNAUTHORISED = 401
const NOT_FOUND = 404
const TOO_LARGE = 413
const SERVER_FAILURE = 500
const MARKUP = /<(style|script)\b[^]*?<\/\1>|<[^>]*>/gi

/** Where a server is reached. */
export interface ServerAddress {
  host: string
  port: number
}

interface PostOptions {
  /** Stands between the server's address and the path. */
  basePath?: string
  signal?: AbortSignal
  onSendProgress?: HttpRequest['onSendProgress']
}

interface JsonPostOptions extends PostOptions {
  data?: unknown
  timeoutMs?: number | undefined
  /** Until the server is reached, where that must not take as long as its answer. */
  connectTimeout?: number | undefined
  /** It changes nothing on the server. */
  reads?: boolean
}

interface GetOptions {
  basePath?: string
  queryParameters?: Record<string, string>
  signal?: AbortSignal
}

interface PostDataOptions extends Pick<JsonPostOptions, 'connectTimeout'> {
  data?: unknown
  /** In milliseconds. */
  timeout?: number | undefined
  signal?: AbortSignal
  /** Filled with what the answer tells. */
  pageCounts?: PageCounts
  /** Without it a path that the server does not know answers nothing. */
  notFoundIsError?: boolean
}

type Content = Pick<
  HttpRequest,
  'body' | 'reads' | 'connectTimeout' | 'sendTimeout' | 'receiveTimeout'
> & { contentType: string }

type EnvelopeOptions = PostDataOptions & Pick<JsonPostOptions, 'reads'>

/** What the server has said of a token when it was last asked. */
interface TokenCheck {
  token: string
  askedAt: number
  isAccepted: Promise<boolean | undefined>
}

let showMessage: (message: string) => void = debugLog

/** Tells who shows the messages of the server that come with no error. */
export function onServerMessage(listener: (message: string) => void) {
  showMessage = listener
}

/**
 * What can be asked of one server with one token. Whatever fails is a `RequestError` with its message. After the end
 * nothing is sent any more, and what is under way is cancelled.
 */
export class ServerRequests extends Model {
  token = ''
  /** When the token expires. */
  expiredAt: Date | undefined
  private readonly life = new AbortController()
  private refresh: Promise<void> | undefined
  private running = 0
  /** When this device got the token. */
  private takenAt = -Infinity
  private lastCheck: TokenCheck | undefined
  /** The last exchange of a token that was still good, for as long as others wait for it. */
  private earlyExchange = Promise.resolve()
  private earlyExchangeAt = -Infinity

  constructor(readonly server: ServerAddress | undefined) {
    super()
  }

  /** Aborted at the end. */
  get signal() {
    return this.life.signal
  }

  get ended() {
    return this.signal.aborted
  }

  /** Whether somebody waits for an answer. */
  get isBusy() {
    return this.running > 0
  }

  end() {
    this.life.abort()
  }

  /**
   * Has the server do something, and answers the result; one that is no map stands in a map under "data". What is done
   * is done, also when there is no result to tell.
   */
  async writeData(path: string, options?: PostDataOptions) {
    const answer = await this.postForData('writeData', path, options)
    return answer && (answer.data ?? {})
  }

  /** Asks the server for a map, under the rules of `writeData`; nothing where it has none. */
  async loadData(path: string, options?: PostDataOptions) {
    return (await this.postForData('loadData', path, { ...options, reads: true }))?.data
  }

  /** Asks the server for a list. A refusal is shown, and answers nothing. */
  async getPostDataList(path: string, options?: PostDataOptions): Promise<unknown[] | undefined> {
    const asked = { ...options, reads: true }
    const answer = await this.postForEnvelope('getPostDataList', path, asked)
    if (!answer && options?.notFoundIsError !== false) throw refusal('')
    if (answer?.code) showMessage(refusal(answer.message, answer.code).message)
    const list = answer?.code === 0 ? answer.data?.data : undefined
    return Array.isArray(list) ? list : undefined
  }

  /** Asks the server for a list of objects, which may be empty; a refusal is an error like any other. */
  async loadDataList(path: string, options?: PostDataOptions): Promise<JsonMap[]> {
    const asked = { ...options, reads: true }
    const answer = await this.postForEnvelope('loadDataList', path, asked)
    if (!answer && options?.notFoundIsError === false) return []
    if (answer?.code) throw refusal(answer.message, answer.code)
    if (answer && isEmpty(answer.data)) return []
    const list = answer?.data?.data
    if (!Array.isArray(list)) throw refusal('')
    return list.filter(isJsonMap)
  }

  /** Posts and answers whether the server did it. A refusal that brings data is shown, another one thrown. */
  async postForResult(path: string, data?: unknown) {
    const answer = await this.postForEnvelope('postForResult', path, { data })
    if (!answer) return false
    if (answer.code > 0 && !answer.data) throw refusal(answer.message, answer.code)
    if (answer.code) showMessage(refusal(answer.message, answer.code).message)
    return answer.code === 0
  }

  /** Posts JSON. An answer outside of 2xx is a failure, too. */
  postRequest(
    path: string,
    {
      data,
      timeoutMs = TIMEOUT,
      connectTimeout = timeoutMs,
      reads,
      ...options
    }: JsonPostOptions = {},
  ) {
    return this.post(path, options, {
      reads,
      contentType: 'application/json',
      body: JSON.stringify(data),
      connectTimeout,
      sendTimeout: timeoutMs,
      receiveTimeout: timeoutMs,
    })
  }

  /** Posts files as a form, under the rules of `postRequest`. */
  postMultipart(
    path: string,
    parts: Parameters<typeof multipartBody>[0],
    options: PostOptions = {},
  ) {
    return this.post(path, options, {
      ...multipartBody(parts),
      connectTimeout: TIMEOUT,
      sendTimeout: UPLOAD_TIMEOUT,
      receiveTimeout: UPLOAD_TIMEOUT,
    })
  }

  /** Reads a path of the server, under the rules of `postRequest`. */
  getRequest(path: string, { basePath, queryParameters, signal }: GetOptions = {}) {
    const query = queryParameters ? `?${new URLSearchParams(queryParameters)}` : ''
    return this.sendWithToken(() => {
      const headers = this.sessionHeaders(path)
      return this.send(path + query, basePath, { method: 'GET', reads: true, headers, signal })
    })
  }

  /** Reads a path from the server's root. */
  downloadBytes(path: string, queryParameters: Record<string, string>) {
    return this.getRequest(path, { basePath: '', queryParameters })
  }

  /** The full address of a path on this server. */
  resolveServerUrl(address: string) {
    if (!address || isWebAddress(address) || !this.server) return address
    return buildServerBaseUrl(this.server) + address.replace(/^\/?/, '/')
  }

  /** Exchanges a token that is about to expire. Requests that wait for it share one exchange. */
  async refreshTokenIfNeeded() {
    // One that has just been issued is good, whatever the device's clock says.
    if (!this.expiredAt || Date.now() - this.takenAt < HOUR) return
    const timeLeft = this.expiredAt.getTime() - Date.now()
    const hoursLeft = Math.trunc(timeLeft / HOUR)
    if (hoursLeft < -360 || hoursLeft >= 2) return
    if (timeLeft > 0) return this.refreshEarly()
    await this.refreshToken().catch((error: unknown) => {
      // What was refused, the request itself settles.
      if (mayHaveArrived(error)) throw error
      debugLog('refreshToken: ', error)
    })
  }

  /** The old token still serves: nobody waits long for a slow server, nor soon again for one that has failed. */
  private refreshEarly() {
    if (Date.now() - this.earlyExchangeAt > EXCHANGE_PAUSE) {
      this.earlyExchangeAt = Date.now()
      const exchange = this.refreshToken().catch((error: unknown) =>
        debugLog('refreshToken: ', error),
      )
      this.earlyExchange = Promise.race([exchange, pause(CONNECT_TIMEOUT)])
    }
    return this.earlyExchange
  }

  /** Goes on with another token. It works, whether or not it can be stored. */
  async takeToken({ token, expired_at }: JsonMap) {
    this.useToken(textOf(token), parseDateTimeValue(expired_at))
    await this.keepToken().catch(debugLog)
  }

  protected useToken(token: string, expiredAt: Date | undefined) {
    Object.assign(this, { token, expiredAt, takenAt: Date.now() })
  }

  /** Told of a new token, so that it can be kept. */
  protected async keepToken() {}

  /** Asks the server whether it still accepts the token; undefined: it can't tell. */
  protected async isTokenAccepted(): Promise<boolean | undefined> {
    return undefined
  }

  /** Runs when the server no longer accepts the token nor exchanges it: only the user can get another one. */
  protected async signInAgain(_cause: { background: boolean }) {}

  private async postForData(name: string, path: string, options?: EnvelopeOptions) {
    const answer = await this.postForEnvelope(name, path, options)
    if (!answer?.code) return answer
    if (answer.data || answer.code < 0) showMessage(answer.message)
    throw refusal(answer.message, answer.code)
  }

  private async postForEnvelope(
    name: string,
    path: string,
    { timeout, pageCounts, notFoundIsError = true, ...options }: EnvelopeOptions = {},
  ) {
    logRequest(() => `${name}: ${path} data: ${withoutSecrets(options.data)}`)
    const start = Date.now()
    try {
      const response = await this.postRequest(path, { ...options, timeoutMs: timeout })
      logRequest(() => `${name}: ${path} time: ${Date.now() - start} MS`)
      if (response.status !== 200) return undefined
      const answer = readEnvelope(response)
      if (pageCounts) Object.assign(pageCounts, answer.counts)
      if (answer.code) logRequest(() => `url:${path} exception: ${withoutSecrets(answer)}`)
      return answer
    } catch (error) {
      const isUnknown = error instanceof RequestError && error.status === 404
      if (isUnknown && !notFoundIsError) return undefined
      throw error
    }
  }

  private async post(
    path: string,
    { basePath, ...options }: PostOptions,
    { contentType, ...content }: Content,
  ) {
    const attempt = () => {
      const headers = { ...this.sessionHeaders(path), 'content-type': contentType }
      return this.send(path, basePath, { method: 'POST', headers, ...content, ...options })
    }
    if (SIGN_IN_PATHS.includes(path)) return attempt()
    await this.refreshTokenIfNeeded()
    return this.sendWithToken(attempt)
  }

  /** Sends a request, and once more with another token if it was only refused for the sake of the one it had. */
  private async sendWithToken(attempt: () => Promise<HttpResponse>) {
    const { token } = this
    const outcome = await attempt().catch((error: Error) => error)
    const code = refusalCodeOf(outcome)
    // The clocks of phone and server may differ: what a refresh can mend, the user needs not know of.
    if (code && (await this.replaceToken(token, code))) return attempt()
    if (outcome instanceof Error) throw outcome
    return outcome
  }

  /**
   * Answers whether there is another token by now, if the one of a refused request was the reason. `background`: for
   * something that the user hasn't asked for.
   */
  async replaceToken(used: string, code: number, { background = false } = {}) {
    if (code === UNAUTHORISED) return this.renewToken(used, { background })
    const isAccepted = this.token === used ? await this.checkToken(used) : undefined
    if (isAccepted === false) return this.renewToken(used, { background })
    // What a server has failed at, it may have done all the same.
    return code !== SERVER_FAILURE && !!this.token && this.token !== used
  }

  /** Servers have codes of their own for a lost sign-in. Most refusals mean something else, so it is seldom asked for. */
  private checkToken(token: string) {
    const { lastCheck } = this
    if (lastCheck?.token === token && Date.now() - lastCheck.askedAt < MINUTE) {
      return lastCheck.isAccepted
    }
    const isAccepted = this.judgeToken()
    this.lastCheck = { token, askedAt: Date.now(), isAccepted }
    return isAccepted
  }

  private async judgeToken() {
    const isAccepted = await this.isTokenAccepted()
    // Servers also accept one that they only exchange any more.
    if (isAccepted && Date.now() - this.takenAt > HOUR) await this.refreshToken().catch(debugLog)
    return isAccepted
  }

  /** Gets another token in place of one that the server has refused. Answers whether there is one. */
  private async renewToken(refused: string, cause: { background: boolean }) {
    try {
      if (this.token === refused) await this.refreshToken()
    } catch (error) {
      debugLog('renewToken: ', error)
      // Without an answer nobody knows whether the sign-in is over.
      if (!mayHaveArrived(error) && this.token === refused) await this.signInAgain(cause)
    }
    return !!this.token && this.token !== refused
  }

  private refreshToken() {
    this.refresh ??= this.exchangeToken().finally(() => {
      this.refresh = undefined
    })
    return this.refresh
  }

  private async exchangeToken() {
    // Then only the password helps.
    if (!this.token) throw refusal('')
    debugLog('refreshToken')
    const data = { token: this.token }
    const timeouts = { connectTimeout: CONNECT_TIMEOUT, timeoutMs: START_TIMEOUT }
    const answer = readEnvelope(await this.postRequest(REFRESH_PATH, { data, ...timeouts }))
    if (answer.code !== 0) throw refusal(answer.message, answer.code)
    // An answer without a token leaves the one that works. Another page of the browser may have ended it meanwhile.
    const isCurrent = this.token === data.token
    if (isCurrent && answer.data && textOf(answer.data.token)) await this.takeToken(answer.data)
  }

  private sessionHeaders(path: string): Record<string, string> {
    const { languageCode: language } = locale
    return this.token && path !== 'login' ? { token: this.token, language } : { language }
  }

  private async send(
    path: string,
    basePath = API_PATH,
    { signal, ...request }: Omit<HttpRequest, 'url'>,
  ): Promise<HttpResponse> {
    if (!this.server) throw new RequestError(translateKey('common.no_server'))
    const life = eitherSignal(this.signal, signal)
    this.running += 1
    try {
      const url = buildServerBaseUrl(this.server) + basePath + path
      const response = await sendHttp({ ...request, url, signal: life.signal })
      // The answer and the end may have come in the same moment.
      if (this.ended) throw new HttpError('cancelled', 'signed out')
      if (response.status < 200 || response.status > 299) throw statusError(response)
      return response
    } catch (error) {
      logRequest(() => `url:${path} exception: ${error}`)
      throw toRequestError(error)
    } finally {
      this.running -= 1
      life.release()
    }
  }
}

const mayHaveArrived = (error: unknown) => !(error instanceof RequestError) || error.mayHaveArrived

export function buildServerBaseUrl({ host, port }: ServerAddress) {
  return `${isWebAddress(host) ? '' : 'http://'}${host}:${port}`
}

/** For who develops the app: what a company's users ask for is nobody's business, and writing it takes time. */
function logRequest(line: () => string) {
  if (import.meta.env.DEV) debugLog(line())
}

/** Servers write an empty list in several ways. */
function isEmpty(result: JsonMap = {}) {
  return Object.values(result).every((value) => value === null)
}

function isWebAddress(text: string) {
  return /^https?:\/\//i.test(text)
}

/** By which code or status the server has refused a request; 0: it hasn't, or whoever asked for it. */
function refusalCodeOf(outcome: HttpResponse | Error) {
  const code = outcome instanceof Error ? refusedStatusOf(outcome) : readRefusalCode(outcome)
  return [NOT_FOUND, TOO_LARGE].includes(code) ? 0 : code
}

const refusedStatusOf = (error: Error) =>
  error instanceof RequestError && !error.mayHaveArrived ? (error.status ?? 0) : 0

function readRefusalCode(response: HttpResponse) {
  // Long answers are never refusals, and taking them apart twice costs time.
  if (response.body.length >= 1000) return 0
  const { err_code, result } = parseJsonMap(response.text()) ?? {}
  const code = Number(err_code) || 0
  // Who tells more about it has let the user in, and may have done a part.
  const isLetIn = isJsonMap(result) && !isEmpty(result)
  return code === UNAUTHORISED || !isLetIn ? code : 0
}

function statusError(response: HttpResponse) {
  const { status } = response
  const message =
    status === NOT_FOUND
      ? translateKey('common.request_not_found')
      : translateKey('common.request_server_error', status, explanationOf(response))
  return new RequestError(message.replace(/[\s：:]+$/, ''), { status })
}

/** What an answer outside of 2xx tells a person: its message, or the words of an error page. */
function explanationOf(response: HttpResponse) {
  const text = response.text()
  const message = textOf(parseJsonMap(text)?.err_msg) || text.replace(MARKUP, ' ')
  return takeLeadingCharacters(withoutSecrets(message).replace(/\s+/g, ' ').trim(), 200)
}
