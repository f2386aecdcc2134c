// What tests and measurements need beside npm's packages: installed on Debian if it may be.
import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { execute } from './prepare.mjs'

const program = (name, path, ...packages) => ({ name, packages, find: () => existsSync(path) })

export const chromium = {
  name: 'Chromium',
  packages: ['chromium', 'fonts-noto-cjk'],
  find: () =>
    [
      process.env.CHROMIUM,
      '/usr/bin/chromium',
      '/usr/bin/chromium-browser',
      '/usr/bin/google-chrome',
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    ].find((path) => path && existsSync(path)),
}

/** Tests that need one of them are skipped without it. */
export const optionalPrograms = [
  program('Dovecot', '/usr/sbin/dovecot', 'dovecot-imapd', 'dovecot-pop3d'),
  program('WebKit', '/usr/bin/WebKitWebDriver', 'webkit2gtk-driver'),
  program('Xvfb', '/usr/bin/Xvfb', 'xvfb'),
]

export async function installPrograms(programs) {
  const missing = programs.filter(({ find }) => !find())
  if (!missing.length) return
  const names = missing.map(({ name }) => name).join(', ')
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) {
    console.log(`Not installed: ${names}`)
    return
  }
  console.log(`Installing ${names} ...`)
  await aptGet('update')
  const packages = missing.flatMap((program) => program.packages)
  const { status, output } = await aptGet('install', '-y', ...packages)
  if (status !== 0) console.error(output)
}

/** Waits while another one installs; by itself it would give up at once. */
async function aptGet(...args) {
  const env = { ...process.env, LC_ALL: 'C', DEBIAN_FRONTEND: 'noninteractive' }
  for (let tries = 1; ; tries += 1) {
    const result = await execute('apt-get', args, { env, stdio: ['ignore', 'pipe', 'pipe'] })
    if (!result.output.includes('Could not get lock') || tries === 300) return result
    await pause(2000)
  }
}

/** The path of the browser that tests and measurements drive; nothing goes on without one. */
export function needChromium() {
  const path = chromium.find()
  if (path) return path
  console.error('No Chromium found: install it, or name its path in the variable CHROMIUM.')
  return process.exit(1)
}
