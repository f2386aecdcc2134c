import { parseDateTimeValue } from '@/core/dates'
import { parseJsonMap, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { buildServerBaseUrl, serverList } from '@/core/servers'
import { persistSession } from '@/core/session/app-settings'
import { session } from '@/core/session/user-session'
import { takeLeadingCharacters } from '@/core/text'
import { locale, translateKey } from '@/core/translations'
import { multipartBody, sendHttp, type HttpRequest, type HttpResponse } from '@/platform/http'
import { readEnvelope, refusal } from './envelope'
import { RequestError, toRequestError } from './request-error'
import { withoutSecrets } from './secrets'

const API_PATH = '/app/v1/'
/** Asked before anybody has signed in, and so of the default server. */
const SIGN_IN_PATHS = ['login', 'bind/request']
const REFRESH_PATH = 'token/refresh'
const TIMEOUT = 60_000
const UPLOAD_TIMEOUT = 300_000
const HOUR = 3_600_000
const MARKUP = /<(style|script)\b[^]*?<\/\1>|<[^>]*>/gi

interface PostOptions {
  /** Stands between the server's address and the path. */
  basePath?: string
  signal?: AbortSignal
  onSendProgress?: HttpRequest['onSendProgress']
}

interface JsonPostOptions extends PostOptions {
  data?: unknown
  timeoutMs?: number
}

interface GetOptions {
  basePath?: string
  queryParameters?: Record<string, string>
}

type Content = Pick<HttpRequest, 'body' | 'connectTimeout' | 'sendTimeout' | 'receiveTimeout'> & {
  contentType: string
}

/** Posts JSON. Whatever fails, an answer outside of 2xx included, is a `RequestError`. */
export function postRequest(
  path: string,
  { data, timeoutMs = TIMEOUT, ...options }: JsonPostOptions = {},
) {
  return post(path, options, {
    contentType: 'application/json',
    body: JSON.stringify(data),
    connectTimeout: timeoutMs,
    sendTimeout: timeoutMs,
    receiveTimeout: timeoutMs,
  })
}

/** Posts files as a form, under the rules of `postRequest`. */
export function postMultipart(
  path: string,
  parts: Parameters<typeof multipartBody>[0],
  options: PostOptions = {},
) {
  return post(path, options, {
    ...multipartBody(parts),
    connectTimeout: TIMEOUT,
    sendTimeout: UPLOAD_TIMEOUT,
    receiveTimeout: UPLOAD_TIMEOUT,
  })
}

/** Reads a path of the server, under the rules of `postRequest`. */
export function getRequest(path: string, { basePath, queryParameters }: GetOptions = {}) {
  const query = queryParameters ? `?${new URLSearchParams(queryParameters)}` : ''
  return send(path + query, basePath, { method: 'GET', headers: sessionHeaders() })
}

/** Reads a path from the server's root. */
export function downloadBytes(path: string, queryParameters: Record<string, string>) {
  return getRequest(path, { basePath: '', queryParameters })
}

async function post(
  path: string,
  { basePath, ...options }: PostOptions,
  { contentType, ...content }: Content,
) {
  if (![...SIGN_IN_PATHS, REFRESH_PATH].includes(path)) await refreshTokenIfNeeded()
  const headers = { ...sessionHeaders(path), 'content-type': contentType }
  return send(path, basePath, { method: 'POST', headers, ...content, ...options })
}

function sessionHeaders(path?: string): Record<string, string> {
  const { languageCode: language } = locale
  return session.token && path !== 'login' ? { token: session.token, language } : { language }
}

async function send(
  path: string,
  basePath = API_PATH,
  request: Omit<HttpRequest, 'url'>,
): Promise<HttpResponse> {
  try {
    const url = buildServerBaseUrl(serverFor(path)) + basePath + path
    const response = await sendHttp({ ...request, url })
    if (response.status < 200 || response.status > 299) throw statusError(response)
    return response
  } catch (error) {
    debugLog(`url:${path} exception: ${error}`)
    throw toRequestError(error)
  }
}

function serverFor(path: string) {
  const { defaultServer, currentServer } = serverList
  const server = SIGN_IN_PATHS.includes(path) ? defaultServer : currentServer
  if (!server) throw new RequestError(translateKey('common.no_server'))
  return server
}

function statusError(response: HttpResponse) {
  const { status } = response
  const message =
    status === 404
      ? translateKey('common.request_not_found')
      : translateKey('common.request_server_error', status, explanationOf(response))
  return new RequestError(message, { status })
}

/** What an answer outside of 2xx tells a person: its message, or the words of an error page. */
function explanationOf(response: HttpResponse) {
  const text = response.text()
  const message = textOf(parseJsonMap(text)?.err_msg) || text.replace(MARKUP, ' ')
  return takeLeadingCharacters(withoutSecrets(message).replace(/\s+/g, ' ').trim(), 200)
}

let refresh: Promise<void> | undefined

/** Exchanges a token that is about to expire. Requests that wait for it share one exchange. */
export async function refreshTokenIfNeeded() {
  if (!session.expiredAt) return
  const hoursLeft = Math.trunc((session.expiredAt.getTime() - Date.now()) / HOUR)
  if (hoursLeft < -360 || hoursLeft >= 2) return
  refresh ??= refreshToken().finally(() => {
    refresh = undefined
  })
  await refresh
}

async function refreshToken() {
  debugLog('refreshToken')
  const { token } = session
  const response = await postRequest(REFRESH_PATH, { data: { token }, timeoutMs: 3000 })
  const answer = readEnvelope(response)
  if (answer.code !== 0) throw refusal(answer.message)
  const newToken = textOf(answer.data?.token)
  // An answer without a token leaves the one that works, and so does one that comes after a sign-out.
  if (!newToken || session.token !== token) return
  session.token = newToken
  session.expiredAt = parseDateTimeValue(answer.data?.expired_at)
  // The new token works, whether or not it can be stored.
  await persistSession().catch(debugLog)
}
