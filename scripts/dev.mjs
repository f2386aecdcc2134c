import { installPackages, root, run } from './prepare.mjs'

installPackages()
run('node', ['--import', 'tsx', `${root}scripts/develop.ts`, ...process.argv.slice(2)])
