// What every command needs first: the right Node, the packages of the lock file and, where asked, a fresh build.
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Node 20.19 or newer is needed; this is ${process.version}.`)
  process.exit(1)
}

/**
 * Runs a command in the project's folder and tells whether it went well. What one that runs `beside` others prints comes
 * in one piece, at its end.
 */
export async function run(command, args, { beside = false, env = {} } = {}) {
  const { status, output } = await execute(command, args, {
    env: { ...process.env, ...env },
    stdio: beside ? ['ignore', 'pipe', 'pipe'] : 'inherit',
  })
  process.stdout.write(output)
  return status === 0
}

export function execute(command, args, options) {
  const shell = process.platform === 'win32'
  const child = spawn(command, args, { cwd: root, shell, ...options })
  const output = []
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (piece) => output.push(piece))
  }
  return new Promise((resolve) => {
    child.on('error', (error) => resolve({ status: 1, output: `${error.message}\n` }))
    child.on('close', (status) => resolve({ status, output: Buffer.concat(output).toString() }))
  })
}

/** Goes on only if a step went well; it has said itself what was wrong. */
export async function must(step) {
  if (!(await step)) process.exit(1)
}

const hash = (text) => createHash('sha256').update(text).digest('hex')
const stampIs = (file, stamp) => existsSync(file) && readFileSync(file, 'utf8') === stamp

export async function installPackages() {
  const stamp = hash(readFileSync(`${root}package-lock.json`))
  const file = `${root}node_modules/.installed`
  if (stampIs(file, stamp)) return true
  console.log('Installing packages ...')
  // Without a network the installer itself would try for minutes; then only what it has kept can help.
  const attempt = ['view', 'vue', 'version', '--fetch-retries=1', '--fetch-retry-mintimeout=2000']
  const { status } = await execute('npm', attempt)
  const options = ['--loglevel=error', '--no-audit', '--no-fund']
  if (status !== 0) options.push('--offline')
  if (await run('npm', ['ci', ...options])) {
    writeFileSync(file, stamp)
    return true
  }
  if (status !== 0) console.error('The packages cannot be fetched. Is this machine connected?')
  return false
}

const sources = [
  'src',
  'public',
  'index.html',
  'vite.config.ts',
  'scripts/code-by-step.ts',
  'scripts/former-builds.ts',
  'host/hashed-files.ts',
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
  if (stampIs(file, stamp)) return true
  console.log('Building the app ...')
  const built = await run('npx', ['vite', 'build', '--logLevel', 'warn'])
  if (built) writeFileSync(file, stamp)
  return built
}

/** Builds a page that serves the tests or measurements into .cache/, under the same folder name. */
export function buildPage(folder) {
  console.log(`Building ${folder} ...`)
  return run('npx', ['vite', 'build', '-c', `${folder}/vite.config.ts`, '--logLevel', 'error'])
}
