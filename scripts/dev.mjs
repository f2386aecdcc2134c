import { installPackages, must, root, run } from './prepare.mjs'

await must(installPackages())
// Arguments given here go on to develop.ts, which takes the first as a test page's folder.
await must(run('node', ['--import', 'tsx', `${root}scripts/develop.ts`, ...process.argv.slice(2)]))
