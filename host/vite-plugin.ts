import type { Plugin } from 'vite'
import type { PresetServer } from '../src/platform/preset-servers.ts'
import { withPresetServers } from './server.ts'
import { attachStreams } from './stream-bridge.ts'

/** Gives the pages of the development server what the desktop host gives the built app. */
export function desktopHost({ servers = [] }: { servers?: PresetServer[] } = {}): Plugin {
  return {
    name: 'desktop-host',
    apply: 'serve',
    configureServer({ httpServer }) {
      if (httpServer) attachStreams(httpServer)
    },
    transformIndexHtml: (html) => withPresetServers(html, servers),
  }
}
