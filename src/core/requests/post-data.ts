import { debugLog } from '@/core/log'
import { readEnvelope, refusal, type PageCounts } from './envelope'
import { RequestError } from './request-error'
import { withoutSecrets } from './secrets'
import { postRequest } from './server-requests'

interface PostDataOptions {
  data?: unknown
  /** In milliseconds. */
  timeout?: number
  signal?: AbortSignal
  /** Filled with what the answer tells. */
  pageCounts?: PageCounts
  /** Without it a path that the server does not know answers nothing. */
  notFoundIsError?: boolean
}

let showMessage: (message: string) => void = debugLog

/** Tells who shows the messages of the server that come with no error. */
export function onServerMessage(listener: (message: string) => void) {
  showMessage = listener
}

/** Posts and answers the result; one that is no map stands in a map under "data". */
export async function getPostData(path: string, options?: PostDataOptions) {
  const answer = await postForEnvelope('getPostData', path, options)
  if (!answer || answer.code === 0) return answer?.data
  if (answer.data || answer.code < 0) showMessage(answer.message)
  throw refusal(answer.message)
}

/** Posts and answers a list. A refusal is shown, and answers nothing. */
export async function getPostDataList(
  path: string,
  options?: PostDataOptions,
): Promise<unknown[] | undefined> {
  const answer = await postForEnvelope('getPostDataList', path, options)
  if (answer?.code) showMessage(answer.message)
  const list = answer?.code === 0 ? answer.data?.data : undefined
  return Array.isArray(list) ? list : undefined
}

/** Posts and answers whether the server did it. A refusal that brings data is shown, another one thrown. */
export async function postForResult(path: string, data?: unknown) {
  const answer = await postForEnvelope('postForResult', path, { data })
  if (!answer) return false
  if (answer.code > 0 && !answer.data) throw refusal(answer.message)
  if (answer.code) showMessage(answer.message)
  return answer.code === 0
}

async function postForEnvelope(
  name: string,
  path: string,
  { data, timeout, signal, pageCounts, notFoundIsError = true }: PostDataOptions = {},
) {
  debugLog(`${name}: ${path} data: ${withoutSecrets(data)}`)
  const start = Date.now()
  try {
    const response = await postRequest(path, { data, signal, timeoutMs: timeout })
    debugLog(`${name}: ${path} time: ${Date.now() - start} MS`)
    if (response.status !== 200) return undefined
    const answer = readEnvelope(response)
    if (pageCounts) Object.assign(pageCounts, answer.counts)
    if (answer.code) debugLog(`url:${path} exception: ${withoutSecrets(answer)}`)
    return answer
  } catch (error) {
    if (!notFoundIsError && error instanceof RequestError && error.status === 404) return undefined
    throw error
  }
}
