// A phone around the app: Capacitor's own bridge in the page, and behind it answers in the shapes of the native sides.
import { readFileSync } from 'node:fs'
import { appendFile, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, type Page } from '@playwright/test'
import { globSync } from 'tinyglobby'
import { nodeStreams } from '../host/node-streams.ts'
import { StreamError, type ByteStream } from '../src/platform/streams/byte-stream.ts'

export type PhoneSystem = 'ios' | 'android'

/** What the app gives the plugins, all together. */
interface CallOptions {
  /**
   * Base64 for files and streams, but plain text for the secure storage, which gives it back as it
   * came.
   */
  data: string
  directory: string
  eventName: string
  from: string
  host: string
  id: string
  key: string
  openWithDefault?: boolean
  path: string
  port: number
  prefixedKey: string
  timeout: number
  tls: boolean
  to: string
  value: string
}

type Place = Pick<CallOptions, 'directory' | 'path'>

/**
 * The callbackId ties an answer to its call, so it goes back unchanged with the result.
 */
interface PluginCall {
  callbackId: string
  pluginId: string
  methodName: string
  options: CallOptions
}

/** Nothing where the native side resolves without data. */
type Result = Record<string, unknown> | void
type Plugin = Record<string, (options: CallOptions) => Result | Promise<Result>>

/** Keeps what it is given until the test ends, also when its page starts anew. */
export class Phone {
  /** Calls that end outside of the app, by plugin and method. */
  readonly handedOver: [name: string, options: { filePath?: string }][] = []
  /** Whether packages count as newer versions of the app. */
  trustsPackages = true
  /**
   * These maps live in the test's process and not in the page, which is why a reload leaves them
   * as they are.
   */
  private readonly preferences = new Map<string, string>()
  private readonly keychain = new Map<string, string>()
  private readonly streams = new Map<string, ByteStream>()
  /**
   * Kept by plugin and event, as in 'App.backButton'. A page that starts anew registers again and
   * replaces its old entry, so events go to the latest listener.
   */
  private readonly listeners = new Map<string, PluginCall>()

  constructor(
    private readonly page: Page,
    private readonly system: PhoneSystem,
    private readonly folder: string,
  ) {}

  /**
   * Has to run before the app is opened, as an init script only takes effect in pages loaded after
   * it was added.
   */
  async start() {
    await this.page.exposeFunction('callPhone', (call: string) => this.answer(JSON.parse(call)))
    await this.page.route('**/_capacitor_file_/**', async (route) => {
      // What follows the marker is the path on disk: '/_capacitor_file_/tmp/a%20b.pdf' leads to
      // '/tmp/a b.pdf'. An unreadable file gives a 404, while an empty one is still served, since
      // an empty Buffer is truthy.
      const [, path = ''] = new URL(route.request().url()).pathname.split('/_capacitor_file_')
      const body = await readFile(decodeURIComponent(path)).catch(() => undefined)
      return route.fulfill(body ? { body } : { status: 404 })
    })
    const bridge = readFileSync(
      'node_modules/@capacitor/ios/Capacitor/Capacitor/assets/native-bridge.js',
      'utf8',
    )
    // The order matters: the port has to be there before the bridge, which tells its platform by
    // it. Init scripts also run in frames, and the condition keeps the bridge out of those.
    await this.page.addInitScript({
      content: `if (window === top) {
        window.Capacitor = { DEBUG: false, isLoggingEnabled: false, Plugins: {} }
        window.WEBVIEW_SERVER_URL = location.origin
        ${ports[this.system]}
        ${bridge}
        window.Capacitor.PluginHeaders = ${JSON.stringify(pluginHeaders(this.system))}
      }`,
    })
  }

  get openStreams() {
    return [...this.streams.keys()]
  }

  /** The back key of an Android phone. */
  pressBack() {
    return this.tell('App.backButton', { canGoBack: false })
  }

  /** Sends an event to the page, whose listener may still be on its way. */
  async tell(event: string, data: object) {
    await expect.poll(() => this.listeners.has(event)).toBe(true)
    // Reuses the listener's own call, so the bridge finds the right callback. With save set it
    // keeps that callback, and further events can follow.
    const call = { ...this.listeners.get(event), save: true, success: true, data }
    await this.page.evaluate((answer) => Object(window).Capacitor.fromNative(answer), call)
  }

  /** Puts a file where the app keeps its own. */
  async store(path: string, content: Buffer) {
    const directory = { ios: 'LIBRARY_NO_CLOUD', android: 'LIBRARY' }[this.system]
    const place = this.pathOf({ directory, path })
    await mkdir(dirname(place), { recursive: true })
    await writeFile(place, content)
  }

  /**
   * Runs a call of the page and turns its outcome into the answer the bridge expects. Failures
   * don't leave this method: whatever is thrown becomes an answer with success false, which
   * rejects the call in the app.
   */
  private async answer(call: PluginCall) {
    const { callbackId, pluginId, methodName, options } = call
    if (methodName === 'addListener') {
      // Gets no answer yet; tell uses the stored call once for each event.
      this.listeners.set(`${pluginId}.${options.eventName}`, call)
      return
    }
    // The bridge gives this id to calls that nobody waits for. They are dropped here without
    // running the method.
    if (callbackId === '-1') return
    const base = { callbackId, pluginId, methodName }
    try {
      const method = this.plugins[pluginId]?.[methodName]
      if (!method) throw new Error(`The test's phone has no ${pluginId}.${methodName}`)
      const data = await method(options)
      return { ...base, save: false, success: true, ...(data && { data }) }
    } catch (error) {
      const { message, code } = error as NodeJS.ErrnoException
      // Stream errors carry their reason in kind, others in code, such as ENOENT from Node or the
      // '8' of the file opener. The app receives either one as code.
      const kind = error instanceof StreamError ? error.kind : code
      return { ...base, success: false, error: { message, errorMessage: message, code: kind } }
    }
  }

  /**
   * Returns a method that only records its options, so the app's call resolves without data. It
   * has to stand above plugins, whose initial value already calls it.
   */
  private readonly handOver = (name: string) => (options: object) =>
    void this.handedOver.push([name, options])

  private readonly plugins: Record<string, Plugin> = {
    App: {
      getInfo: () => ({ name: '岚栩ERP', id: 'com.lanxu.erp', build: '1', version: '1.0.0' }),
      minimizeApp: this.handOver('App.minimizeApp'),
    },
    AppShortcuts: { set: this.handOver('AppShortcuts.set'), clear() {} },
    Browser: {
      open: this.handOver('Browser.open'),
      close() {
        throw new Error('No active window to close!')
      },
    },
    Device: {
      getInfo: () =>
        this.system === 'ios'
          ? {
              ...sameText('Apple', 'brand', 'manufacturer'),
              ...sameText('iPhone', 'device', 'product', 'model'),
              versionName: 'iOS 26.1',
              deviceId: 'ios-device',
            }
          : {
              ...sameText('HONOR', 'brand', 'manufacturer'),
              ...sameText('PGT-AN10', 'device', 'product', 'model'),
              sdkLevel: 34,
              deviceId: 'android-device',
            },
      checkPermissions: () => ({ photos: 'prompt', camera: 'denied' }),
      setNavigationBarIcons() {},
      clearPictures() {},
      keepPhoto: this.handOver('Device.keepPhoto'),
      // Read at each call, so a test can change the field while the app is running.
      isUpgrade: () => ({ value: this.trustsPackages }),
    },
    FileOpener: {
      open: (options) => {
        // On iOS the option must be exactly false to succeed; leaving it out fails just like true.
        const hasApp = this.system === 'android' || options.openWithDefault === false
        if (!hasApp)
          throw Object.assign(new Error('Failed to open the file preview'), { code: '8' })
        return this.handOver('FileOpener.open')(options)
      },
    },
    Filesystem: {
      readFile: async (place) => ({ data: await readFile(this.pathOf(place), 'base64') }),
      writeFile: async (place) => {
        await mkdir(dirname(this.pathOf(place)), { recursive: true })
        await writeFile(this.pathOf(place), place.data, 'base64')
        return { uri: this.uriOf(place) }
      },
      // Each piece is decoded by itself and added to the end, whereas writeFile replaces what was
      // there. Both create missing folders first.
      appendFile: async (place) => {
        await mkdir(dirname(this.pathOf(place)), { recursive: true })
        await appendFile(this.pathOf(place), place.data, 'base64')
      },
      deleteFile: (place) => rm(this.pathOf(place)),
      rmdir: (place) => rm(this.pathOf(place), { recursive: true }),
      // Both paths lie in the same directory, as the call names only one.
      rename: ({ from, to, directory }) =>
        rename(this.pathOf({ directory, path: from }), this.pathOf({ directory, path: to })),
      readdir: async (place) => {
        const names = await readdir(this.pathOf(place))
        return {
          files: await Promise.all(names.map((name) => entryOf(join(this.pathOf(place), name)))),
        }
      },
      stat: (place) => entryOf(this.pathOf(place)),
      getUri: (place) => ({ uri: this.uriOf(place) }),
    },
    Preferences: {
      // A missing key answers null, but an empty text that was stored stays an empty text.
      get: ({ key }) => ({ value: this.preferences.get(key) ?? null }),
      set: ({ key, value }) => void this.preferences.set(key, value),
      remove: ({ key }) => void this.preferences.delete(key),
      keys: () => ({ keys: [...this.preferences.keys()] }),
    },
    SecureStorage: {
      internalGetItem: ({ prefixedKey }) => ({ data: this.keychain.get(prefixedKey) ?? null }),
      internalSetItem: ({ prefixedKey, data }) => void this.keychain.set(prefixedKey, data),
    },
    ScreenOrientation: { lock() {}, unlock() {} },
    Share: { share: this.handOver('Share.share') },
    StatusBar: { setStyle() {} },
    Streams: {
      connect: async ({ host, port, tls, timeout }) => {
        const id = crypto.randomUUID()
        // Stored only after the connection stands, so a failed attempt leaves no entry in
        // openStreams.
        this.streams.set(id, await nodeStreams()({ host, port, tls, timeout }))
        return { id }
      },
      read: async ({ id }) => {
        const bytes = await this.stream(id).read()
        // An answer without data means that the stream had nothing more to give.
        return bytes ? { data: Buffer.from(bytes).toString('base64') } : {}
      },
      write: ({ id, data }) => this.stream(id).write(Buffer.from(data, 'base64')),
      startTls: ({ id, host }) => this.stream(id).startTls(host),
      close: ({ id }) => {
        // Closing an unknown id is no error, unlike reading or writing, which go through stream()
        // and fail there.
        this.streams.get(id)?.close()
        this.streams.delete(id)
      },
      closeAll: () => {
        for (const stream of this.streams.values()) stream.close()
        this.streams.clear()
      },
    },
  }

  private stream(id: string) {
    const stream = this.streams.get(id)
    if (!stream) throw new StreamError('closed')
    return stream
  }

  /**
   * Each directory name of the app becomes a folder of the test: 'LIBRARY' and 'a/b.pdf' give
   * 'LIBRARY/a/b.pdf' below it.
   */
  private pathOf({ directory, path }: Place) {
    return join(this.folder, directory, path)
  }

  private uriOf(place: Place) {
    return pathToFileURL(this.pathOf(place)).href
  }
}

/** How a page reaches the native side, and how it is answered. */
const ports: Record<PhoneSystem, string> = {
  ios: `window.webkit = { messageHandlers: { bridge: { postMessage: (call) =>
    callPhone(JSON.stringify(call)).then((answer) => answer && Capacitor.fromNative(answer)) } } }`,
  android: `navigator.clipboard.writeText = async () => { throw new Error('Write permission denied') }
    window.androidBridge = { postMessage: (call) =>
    callPhone(call).then((answer) => answer && androidBridge.onmessage({ data: JSON.stringify(answer) })) }`,
}

/** What the plugins of a phone offer, as their native sources declare it. */
function pluginHeaders(system: PhoneSystem) {
  const sources = {
    ios: ['ios/App/App/*.swift', 'node_modules/@*/*/ios/**/*Plugin.swift'],
    android: [
      'android/app/src/main/**/*.java',
      'node_modules/@*/*/android/src/main/**/*.{java,kt}',
    ],
  }[system]
  // All plugins inherit it there.
  const inherited = system === 'android' ? [{ name: 'checkPermissions', rtype: 'promise' }] : []
  // The second pattern needs its g flag, as matchAll throws without it. The first must not have
  // one: exec would then go on in the next file from where it stopped in the last.
  const [name, method] = {
    ios: [/jsName = "(\w+)"/, /(?:CAPPluginMethod\(name: "|#selector\()(\w+)/g],
    android: [
      /@CapacitorPlugin\([^)]*?name = "(\w+)"/,
      /@PluginMethod\b(?:\([^)]*\))?\s+(?:public void|fun) (\w+)/g,
    ],
  }[system] as [RegExp, RegExp]
  return globSync(sources).flatMap((file) => {
    const source = readFileSync(file, 'utf8')
    const plugin = name.exec(source)?.[1]
    // Files that declare no plugin add nothing, since flatMap drops empty arrays.
    if (!plugin) return []
    const methods = [...source.matchAll(method)].map(([, name]) => ({ name, rtype: 'promise' }))
    // The two listener methods have no rtype, so they are called with a callback, which can be
    // answered many times, and not with a promise.
    return {
      name: plugin,
      methods: [{ name: 'addListener' }, { name: 'removeListener' }, ...inherited, ...methods],
    }
  })
}

/**
 * Rejects when nothing is at the path, which the app sees as a failed call. The times are rounded
 * because Node gives fractions of milliseconds.
 */
async function entryOf(path: string) {
  const entry = await stat(path)
  return {
    name: basename(path),
    type: entry.isDirectory() ? 'directory' : 'file',
    size: entry.size,
    mtime: Math.round(entry.mtimeMs),
    ctime: Math.round(entry.ctimeMs),
    uri: pathToFileURL(path).href,
  }
}

/**
 * Gives several keys the same value: sameText('x', 'a', 'b') returns { a: 'x', b: 'x' }.
 */
function sameText(text: string, ...keys: string[]) {
  return Object.fromEntries(keys.map((key) => [key, text]))
}
