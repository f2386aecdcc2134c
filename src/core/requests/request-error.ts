import { translateKey } from '@/core/translations'
import { HttpError, type HttpFailure } from '@/platform/http'

/** Why a request brought no result, as one message for the user. */
export class RequestError extends Error {
  override name = 'RequestError'
  /** The HTTP status of an answer that tells of a failure. */
  readonly status: number | undefined
  /** By which the server names its reason in an answer that is a refusal. */
  readonly code: number | undefined

  constructor(
    message: string,
    { status, code, cause }: { status?: number; code?: number | undefined; cause?: unknown } = {},
  ) {
    super(message, { cause })
    this.status = status
    this.code = code
  }

  /** What was asked for isn't there. */
  get notFound() {
    return this.status === 404 || this.code === 404
  }

  /** Only a refusal tells that the server has done nothing. */
  get mayHaveArrived() {
    return !!this.cause || (this.status ?? 0) >= 500
  }

  /** Nobody knows what the answer would be, and the next try may bring it. A server that fails itself does so each time. */
  get isLost() {
    return this.mayHaveArrived && this.status !== 500
  }

  /** Nobody has waited for the answer: the server may still be at work. */
  get mayGoOn() {
    const { cause, status } = this
    const isLeft = cause instanceof HttpError && (cause.isSent || cause.kind === 'cancelled')
    return isLeft || status === 504
  }

  /** The caller itself ended the request: nobody needs to be told. */
  get cancelled() {
    return this.cause instanceof HttpError && this.cause.kind === 'cancelled'
  }
}

const messageKeys: Partial<Record<HttpFailure, string>> = {
  connection: 'common.request_error',
  certificate: 'common.request_certificate',
  connect_timeout: 'common.request_connect_timeout',
  send_timeout: 'common.request_send_timeout',
  receive_timeout: 'common.request_receive_timeout',
}

export function toRequestError(cause: unknown): RequestError {
  if (cause instanceof RequestError) return cause
  // Who cancelled it needs no message.
  if (cause instanceof HttpError && cause.kind === 'cancelled')
    return new RequestError('', { cause })
  const key = cause instanceof HttpError ? messageKeys[cause.kind] : undefined
  return new RequestError(translateKey(key ?? 'common.request_exception'), { cause })
}
