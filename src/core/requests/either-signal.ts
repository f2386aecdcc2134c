/** A signal that aborts with the first of others. Release it when the work is done: the others may live long. */
export function eitherSignal(...signals: (AbortSignal | undefined)[]) {
  const own = new AbortController()
  const abort = () => own.abort()
  for (const signal of signals) {
    if (signal?.aborted) abort()
    signal?.addEventListener('abort', abort)
  }
  return {
    signal: own.signal,
    release() {
      for (const signal of signals) signal?.removeEventListener('abort', abort)
    },
  }
}
