// A page in WebKit, the engine of every iPhone, over plain WebDriver: nothing else drives the one that Debian has.
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { test as base } from '@playwright/test'

const hasWebKit = ['/usr/bin/WebKitWebDriver', '/usr/bin/Xvfb'].every((path) => existsSync(path))

/** For what a busy machine needs at most until something shows. */
const PATIENCE = 60_000

export const test = base.extend<{ webkit: WebKitPage }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads the names of what a fixture needs.
  webkit: async ({}, use) => {
    test.skip(!hasWebKit, 'webkit2gtk-driver and xvfb are not installed')
    const page = await WebKitPage.open()
    await use(page)
    await page.close()
  },
})

/** Finds by the names that a screen reader tells, and waits until there is something to find. */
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
    await eventually(() => send('GET', `${address}/status`), 'the driver')
    const { sessionId } = (await send('POST', `${address}/session`, { capabilities: {} })) as {
      sessionId: string
    }
    return new WebKitPage(`${address}/session/${sessionId}`, [driver, screen])
  }

  async goto(url: string) {
    await send('POST', `${this.session}/url`, { url })
  }

  /** Runs the body of a function in the page. */
  run(script: string, ...args: unknown[]) {
    return send('POST', `${this.session}/execute/sync`, { script, args })
  }

  async click(name: string) {
    await eventually(async () => {
      const element = await this.find(name)
      return send('POST', `${this.session}/element/${element}/click`, {})
    }, name)
  }

  async type(name: string, text: string) {
    const element = await eventually(() => this.find(name), name)
    await send('POST', `${this.session}/element/${element}/value`, { text })
  }

  /** Chooses a file where the page opens a chooser, as nobody could click one here. */
  async choose(opener: string, path: string) {
    await this.run(`HTMLInputElement.prototype.click = function () { this.dataset.file = '' }`)
    await this.click(opener)
    const input = await eventually(
      () => this.element(`return document.querySelector('[data-file]')`),
      'a chooser',
    )
    await send('POST', `${this.session}/element/${input}/value`, { text: path })
  }

  async see(text: string) {
    await eventually(async () => {
      if (await this.run('return document.body.innerText.includes(arguments[0])', text)) return
      throw new Error('not there')
    }, text)
  }

  async close() {
    await send('DELETE', this.session).catch(() => {})
    for (const process of this.processes) process.kill()
  }

  private find(name: string) {
    return this.element(
      `return [...document.querySelectorAll('button, input, [role]')].find((element) => {
        const name = element.ariaLabel ?? element.labels?.[0]?.innerText ?? element.innerText
        return element.checkVisibility() && name.includes(arguments[0])
      })`,
      name,
    )
  }

  private async element(script: string, ...args: unknown[]) {
    const [id] = Object.values(Object((await this.run(script, ...args)) ?? {}))
    if (typeof id !== 'string') throw new Error('no such element')
    return id
  }
}

async function send(method: string, address: string, body?: object): Promise<unknown> {
  const response = await fetch(address, { method, body: body && JSON.stringify(body) })
  const { value } = (await response.json()) as { value: unknown }
  if (!response.ok) throw new Error(JSON.stringify(value))
  return value
}

async function eventually<Result>(attempt: () => Promise<Result>, what: string): Promise<Result> {
  const end = Date.now() + PATIENCE
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      if (Date.now() > end) throw new Error(`Waited in vain for ${what}`, { cause: error })
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
}

async function freePort() {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}
