import { registerPlugin, type PluginListenerHandle } from '@capacitor/core'
import { isNative } from './runtime'

/** What another app has handed over. */
export interface SharedContent {
  /** `path` lies in the storage folder, where the files stay until the next ones come. */
  files: { path: string; name: string }[]
  text?: string
  /** How many files the phone could not get. */
  missing?: number
}

const sharedContent = registerPlugin<{
  addListener(
    event: 'received',
    listener: (content: SharedContent) => void,
  ): Promise<PluginListenerHandle>
}>('SharedContent')

/** Also tells of what has started the app; nothing is told twice. To a browser nobody hands anything. */
export async function onSharedContent(listener: (content: SharedContent) => void): Promise<void> {
  if (isNative) await sharedContent.addListener('received', listener)
}
