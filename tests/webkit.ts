// A page in WebKit, the engine of every iPhone, over plain WebDriver: nothing else drives the one that Debian has.
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { test as base } from '@playwright/test'

const hasWebKit = ['/usr/bin/WebKitWebDriver', '/usr/bin/Xvfb'].every((path) => existsSync(path))

/** Milliseconds that a busy machine may need until something shows. */
const PATIENCE = 60_000

export const test = base.extend<{ webkit: WebKitPage }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads the names of what a fixture needs.
  webkit: async ({}, use, testInfo) => {
    test.skip(!hasWebKit, 'webkit2gtk-driver and xvfb are not installed')
    const page = await WebKitPage.open()
    await use(page)
    if (testInfo.errors.length) await page.takePicture(testInfo.outputPath('webkit.png'))
    await page.close()
  },
})

/** As an element by its name, the one that can be reached if there are several. */
const FIND = `const named = [...document.querySelectorAll('button, input, [role=tab]')].filter((element) =>
    (element.ariaLabel ?? element.labels?.[0]?.innerText ?? element.innerText).includes(arguments[0]))
  const found = named.find((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  })`

/** Whatever it is asked to do, it first waits until the page has what it takes. */
class WebKitPage {
  private constructor(
    private readonly session: string,
    private readonly processes: ChildProcess[],
  ) {}

  static async open() {
    const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1024x1024x24'])
    const [display] = await once(screen.stdout, 'data')
    const port = await freePort()
    const env = { ...process.env, DISPLAY: `:${String(display).trim()}` }
    const driver = spawn('WebKitWebDriver', [`--port=${port}`], { env, stdio: 'ignore' })
    const address = `http://127.0.0.1:${port}`
    await eventually('the driver', () => send('GET', `${address}/status`))
    const { sessionId } = Object(await send('POST', `${address}/session`, { capabilities: {} }))
    return new WebKitPage(`${address}/session/${sessionId}`, [driver, screen])
  }

  async goto(url: string) {
    await send('POST', `${this.session}/url`, { url })
  }

  /** By script: a real click could miss what still moves. */
  async click(name: string) {
    await this.until(name, `${FIND}; found?.click(); return !!found`)
  }

  async type(name: string, text: string) {
    await this.write(await this.until(name, `${FIND}; return found`), text)
  }

  /** Gives a file to the chooser that the button opens; the engine's own would stay closed here. */
  async choose(opener: string, path: string) {
    await this.run('HTMLInputElement.prototype.click = () => {}')
    await this.click(opener)
    const chooser = 'return document.querySelector("input[type=file]")'
    await this.write(await this.until('a file chooser', chooser), path)
  }

  async see(text: string) {
    await this.until(text, 'return document.body.innerText.includes(arguments[0])')
  }

  async takePicture(path: string) {
    const picture = String(await send('GET', `${this.session}/screenshot`))
    writeFileSync(path, Buffer.from(picture, 'base64'))
  }

  async close() {
    await send('DELETE', this.session).catch(() => {})
    for (const process of this.processes) process.kill()
  }

  /** Runs the body of a function in the page. */
  private run(script: string, ...args: unknown[]) {
    return send('POST', `${this.session}/execute/sync`, { script, args })
  }

  /** Runs it again and again until it answers something; it is told what for. */
  private until(what: string, script: string) {
    return eventually(what, () => this.run(script, what))
  }

  private async write(element: unknown, text: string) {
    const [id] = Object.values(Object(element))
    await send('POST', `${this.session}/element/${id}/value`, { text })
  }
}

async function send(method: string, address: string, body?: object): Promise<unknown> {
  const response = await fetch(address, { method, body: body && JSON.stringify(body) })
  const { value } = Object(await response.json())
  if (!response.ok) throw new Error(JSON.stringify(value))
  return value
}

async function eventually(what: string, attempt: () => Promise<unknown>) {
  const end = Date.now() + PATIENCE
  let failure: unknown
  while (Date.now() < end) {
    const result = await attempt().catch((error: unknown) => void (failure = error))
    if (result) return result
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  throw new Error(`Waited in vain for ${what}`, { cause: failure })
}

async function freePort() {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}
