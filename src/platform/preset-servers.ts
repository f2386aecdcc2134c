export interface PresetServer {
  name: string
  host: string
  port: number
}

/** The servers that the desktop host offers for the first start; none on a phone. */
export function presetServers(): PresetServer[] {
  // Unit tests have no document.
  const meta = globalThis.document?.querySelector<HTMLMetaElement>('meta[name="preset-servers"]')
  return JSON.parse(meta?.content ?? '[]')
}
