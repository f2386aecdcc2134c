import { registerPlugin } from '@capacitor/core'
import { isNative } from '@/platform/runtime'
import { openBridgeStream } from './bridge-streams'
import { StreamError, type ByteStream, type StreamOpener, type StreamTarget } from './byte-stream'
import { nativeStreams } from './native-streams'

export * from './byte-stream'

let opener: StreamOpener = isNative ? nativeStreams(registerPlugin('Streams')) : openBridgeStream

/** Lets unit tests open their streams without a page or a phone around them. */
export function installStreamOpener(installed: StreamOpener) {
  opener = installed
}

export async function openStream({
  signal,
  ...target
}: StreamTarget & { signal?: AbortSignal }): Promise<ByteStream> {
  const cancelled = new StreamError('closed', 'cancelled')
  if (signal?.aborted) throw cancelled
  const opening = opener(target)
  return new Promise((resolve, reject) => {
    const giveUp = (reason: StreamError) => {
      reject(reason)
      opening.then(
        (stream) => stream.close(),
        () => {},
      )
    }
    const cancel = () => giveUp(cancelled)
    signal?.addEventListener('abort', cancel)
    // A phone takes its time to look up a name, and does not count it.
    const timer = setTimeout(() => giveUp(new StreamError('timeout')), target.timeout)
    opening.then(resolve, reject).finally(() => {
      signal?.removeEventListener('abort', cancel)
      clearTimeout(timer)
    })
  })
}
