// Everything that must hold before a change lands, with one closing line that counts the tests.
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { spawnSync } from 'node:child_process'
import {
  buildApp,
  buildPage,
  findChromium,
  installDovecot,
  installPackages,
  installWebKit,
  root,
  run,
} from './prepare.mjs'

const reports = `${root}.cache/reports`

/** Runs a test runner to its end, whatever fails, and answers how its tests went. */
function runTests(args, reportFile, count, env = {}) {
  rmSync(reportFile, { force: true })
  const { status } = spawnSync('npx', args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    env: { ...process.env, ...env },
  })
  const result = count(JSON.parse(readFileSync(reportFile, 'utf8')))
  // A runner can fail without a failed test: an error while it loads a file, for one.
  return status !== 0 && result.failed === 0 ? { ...result, failed: 1 } : result
}

installPackages()
mkdirSync(reports, { recursive: true })
console.log('Checking types, code and format ...')
run('npm', ['run', 'check', '--silent'])

installDovecot()
const unit = runTests(
  [
    'vitest',
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${reports}/unit.json`,
  ],
  `${reports}/unit.json`,
  (report) => ({ passed: report.numPassedTests, failed: report.numFailedTests }),
)

const chromium = findChromium()
installWebKit()
await buildApp()
buildPage('tests/gallery')
const endToEnd = runTests(
  ['playwright', 'test'],
  `${reports}/end-to-end.json`,
  ({ stats }) => ({ passed: stats.expected + stats.flaky, failed: stats.unexpected }),
  { CHROMIUM: chromium },
)

const passed = unit.passed + endToEnd.passed
const failed = unit.failed + endToEnd.failed
console.log(`\n${passed} passed, ${failed} failed`)
process.exit(failed === 0 && passed > 0 ? 0 : 1)
