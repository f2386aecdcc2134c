// What every command needs first: the right Node, the packages of the lock file and, where asked, a fresh build.
import { execFileSync, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Node 20.19 or newer is needed; this is ${process.version}.`)
  process.exit(1)
}

/** Runs a command in the project's folder; its failure ends this process. */
export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  })
  if (error) console.error(error.message)
  if (status !== 0) process.exit(status ?? 1)
}

const hash = (text) => createHash('sha256').update(text).digest('hex')
const stampIs = (file, stamp) => existsSync(file) && readFileSync(file, 'utf8') === stamp

export function installPackages() {
  const stamp = hash(readFileSync(`${root}package-lock.json`))
  const file = `${root}node_modules/.installed`
  if (stampIs(file, stamp)) return
  console.log('Installing packages ...')
  run('npm', ['ci', '--loglevel=error', '--no-audit', '--no-fund'])
  writeFileSync(file, stamp)
}

const sources = [
  'src',
  'public',
  'index.html',
  'vite.config.ts',
  'package-lock.json',
  '.env',
  '.env.local',
]

/** Builds the app into dist/ unless nothing has changed since the last build. */
export async function buildApp() {
  const { globSync } = await import('tinyglobby')
  const files = globSync(
    sources.map((path) => (path.includes('.') ? path : `${path}/**`)),
    { cwd: root, dot: true, ignore: ['**/*.test.ts'] },
  ).toSorted()
  const stamp = hash(files.map((file) => `${file} ${hash(readFileSync(root + file))}`).join('\n'))
  const file = `${root}dist/.built`
  if (stampIs(file, stamp)) return
  console.log('Building the app ...')
  run('npx', ['vite', 'build', '--logLevel', 'warn'])
  writeFileSync(file, stamp)
}

/** Does so on Debian, where it may; whoever needs them sees whether they have come. */
function installDebianPackages(name, packages) {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) return
  if (!existsSync('/usr/bin/apt-get')) return
  console.log(`Installing ${name} ...`)
  const options = { stdio: 'ignore' }
  try {
    execFileSync('apt-get', ['update'], options)
    execFileSync('apt-get', ['install', '-y', ...packages], options)
  } catch {
    // Told where they are missed.
  }
}

/** The mail server against which the mail clients are tested; without it those tests are skipped. */
export function installDovecot() {
  if (existsSync('/usr/sbin/dovecot')) return
  installDebianPackages('Dovecot', ['dovecot-imapd', 'dovecot-pop3d'])
}

/** The iPhone's engine; without it the tests that drive it are skipped. */
export function installWebKit() {
  if (existsSync('/usr/bin/WebKitWebDriver') && existsSync('/usr/bin/Xvfb')) return
  installDebianPackages('WebKit', ['webkit2gtk-driver', 'xvfb'])
}

/** The browser that tests and measurements drive; installed on Debian if it may be, else the reason why it is missing. */
export function findChromium() {
  const found = () =>
    [
      process.env.CHROMIUM,
      '/usr/bin/chromium',
      '/usr/bin/chromium-browser',
      '/usr/bin/google-chrome',
    ]
      .concat('/Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
      .find((path) => path && existsSync(path))
  if (found()) return found()
  installDebianPackages('Chromium', ['chromium', 'fonts-noto-cjk'])
  if (found()) return found()
  console.error('No Chromium found: install it, or name its path in the variable CHROMIUM.')
  process.exit(1)
}

/** Builds a page that serves the tests or measurements into .cache/, under the same folder name. */
export function buildPage(folder) {
  console.log(`Building ${folder} ...`)
  run('npx', ['vite', 'build', '-c', `${folder}/vite.config.ts`, '--logLevel', 'error'])
}
