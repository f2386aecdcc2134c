import { isJsonMap, parseJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import type { HttpResponse } from '@/platform/http'
import { RequestError } from './request-error'
import { withoutSecrets } from './secrets'

/** How many rows and pages a paged query has altogether. */
export interface PageCounts {
  row_count: number
  page_count: number
}

/** What the server wraps its answers in. */
interface ResponseEnvelope {
  /** 0: the server did what it was asked for. */
  code: number
  message: string
  /** The result; one that is no map stands in a map under "data". */
  data: JsonMap | undefined
  /** What the answer tells of them. */
  counts: Partial<PageCounts>
}

export function readEnvelope(response: HttpResponse): ResponseEnvelope {
  const { err_code, err_msg, result, row_count, page_count } = readJsonMap(response)
  if (typeof err_code !== 'number') throw malformed(response)
  const hasResult = result !== undefined && result !== null
  return {
    code: err_code,
    message: textOf(err_msg),
    data: isJsonMap(result) ? result : hasResult ? { data: result } : undefined,
    counts: {
      ...(typeof row_count === 'number' && { row_count }),
      ...(typeof page_count === 'number' && { page_count }),
    },
  }
}

export function readJsonMap(response: HttpResponse): JsonMap {
  const body = parseJsonMap(response.text())
  if (!body) throw malformed(response)
  return body
}

function malformed(response: HttpResponse) {
  debugLog(`malformed answer: ${withoutSecrets(response.text())}`)
  // Causes go along with crash reports, where what the answer holds is nobody's business.
  const cause = new Error('malformed answer')
  return new RequestError(translateKey('common.request_exception'), { cause })
}

/** Longer ones are what was asked for. */
const LONGEST_REFUSAL = 10_000

/** The refusal that some servers send in place of a text or a file, with a status as if all were well. */
export async function findRefusal(content: Blob): Promise<RequestError | undefined> {
  if (content.size > LONGEST_REFUSAL) return undefined
  const { err_code, err_msg } = parseJsonMap(await content.text()) ?? {}
  return err_code ? refusal(textOf(err_msg), Number(err_code)) : undefined
}

/** The error for a refusal of the server, with its message if it gives one. */
export function refusal(message: string, code?: number) {
  return new RequestError(message || translateKey('common.request_exception'), { code })
}
