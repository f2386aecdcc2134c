/*
 * Installs packages and Chromium, builds the app and the bench page, then runs three measurements
 * one after another, so that they do not compete for the processor.
 */
import { buildApp, buildPage, installPackages, must, root, run } from './prepare.mjs'
import { chromium, installPrograms, needChromium } from './programs.mjs'

const measure = (script, env) => must(run('node', ['--import', 'tsx', root + script], { env }))

await must(installPackages())
await installPrograms([chromium])
const CHROMIUM = needChromium()
await must(buildApp())
await must(buildPage('tests/bench/page'))
await measure('tests/bench/formulas.ts')
await measure('tests/bench/run.ts', { CHROMIUM })
await measure('tests/bench/distant.ts', { CHROMIUM })
