// Everything that must hold before a change lands, with one closing line that counts the tests.
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { buildApp, buildPage, installPackages, must, root, run } from './prepare.mjs'
import { chromium, installPrograms, needChromium, optionalPrograms } from './programs.mjs'

const reports = `${root}.cache/reports`

/** Runs a test runner to its end, whatever fails, and answers how its tests went. */
async function runTests(args, report, count, options) {
  const file = `${reports}/${report}.json`
  rmSync(file, { force: true })
  const succeeded = await run('npx', args, options)
  if (!existsSync(file)) return { passed: 0, failed: 1, skipped: 0 }
  const result = count(JSON.parse(readFileSync(file, 'utf8')))
  // A runner can fail without a failed test: an error while it loads a file, for one.
  return succeeded || result.failed ? result : { ...result, failed: 1 }
}

const runUnitTests = () =>
  runTests(
    [
      'vitest',
      'run',
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${reports}/unit.json`,
    ],
    'unit',
    (report) => ({
      passed: report.numPassedTests,
      failed: report.numFailedTests,
      skipped: report.numPendingTests,
    }),
    { beside: true },
  )

const runEndToEndTests = (CHROMIUM) =>
  runTests(
    ['playwright', 'test'],
    'end-to-end',
    ({ stats }) => ({
      passed: stats.expected + stats.flaky,
      failed: stats.unexpected,
      skipped: stats.skipped,
    }),
    { env: { CHROMIUM } },
  )

const installing = installPrograms([chromium, ...optionalPrograms])
await must(installPackages())
await installing
const browser = needChromium()
mkdirSync(reports, { recursive: true })

console.log('Checking types, code and format, and running the unit tests ...')
const check = (name) => run('npm', ['run', `check:${name}`, '--silent'], { beside: true })
const [unit, ...steps] = await Promise.all([
  runUnitTests(),
  check('app'),
  check('tests'),
  check('code'),
  buildApp(),
  buildPage('tests/gallery'),
])
if (steps.includes(false)) process.exit(1)

const endToEnd = await runEndToEndTests(browser)
const [passed, failed, skipped] = ['passed', 'failed', 'skipped'].map(
  (outcome) => unit[outcome] + endToEnd[outcome],
)
console.log(`\n${passed} passed, ${failed} failed, ${skipped} skipped`)
process.exit(failed === 0 && passed > 0 ? 0 : 1)
