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

const cancelled = () => new StreamError('closed', 'cancelled')

export async function openStream({
  signal,
  ...target
}: StreamTarget & { signal?: AbortSignal }): Promise<ByteStream> {
  if (signal?.aborted) throw cancelled()
  const opening = opener(target)
  return new Promise((resolve, reject) => {
    const cancel = () => {
      reject(cancelled())
      opening.then(
        (stream) => stream.close(),
        () => {},
      )
    }
    signal?.addEventListener('abort', cancel)
    opening.then(resolve, reject).finally(() => signal?.removeEventListener('abort', cancel))
  })
}
