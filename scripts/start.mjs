import { buildApp, installPackages, root, run } from './prepare.mjs'

installPackages()
await buildApp()
run('node', ['--import', 'tsx', `${root}scripts/serve.ts`])
