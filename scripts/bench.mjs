import { buildApp, buildPage, findChromium, installPackages, root, run } from './prepare.mjs'

installPackages()
const CHROMIUM = findChromium()
await buildApp()
buildPage('tests/bench/page')
run('node', ['--import', 'tsx', `${root}tests/bench/formulas.ts`])
run('node', ['--import', 'tsx', `${root}tests/bench/run.ts`], { env: { ...process.env, CHROMIUM } })
