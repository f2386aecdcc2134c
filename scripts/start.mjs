/*
 * Installs packages, builds dist/ and serves it, stopping at a failed step.
 */
import { buildApp, installPackages, must, root, run } from './prepare.mjs'

await must(installPackages())
await must(buildApp())
await must(run('node', ['--import', 'tsx', `${root}scripts/serve.ts`, ...process.argv.slice(2)]))
