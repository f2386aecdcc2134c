import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { globSync } from 'tinyglobby'
import type { Plugin } from 'vite'
import { isHashed } from '../host/hashed-files.ts'

/** Tells since when newer files have taken the place of others. The phone apps leave those out. */
const LIST = '.former.json'
const LONGEST_STAY = 4 * 7 * 24 * 3_600_000

/**
 * Leaves the code of former builds where it is for some weeks: pages that are open in a browser since then still load
 * parts of it.
 */
export function keepFormerBuilds(): Plugin {
  let folder = ''
  const listFiles = () => globSync('**', { cwd: folder, dot: true })
  return {
    name: 'former-builds',
    // The pages of the tests are built for one run.
    apply: ({ root }, { command }) => command === 'build' && !root,
    config: () => ({ build: { emptyOutDir: false } }),
    configResolved({ root, build }) {
      folder = join(root, build.outDir)
    },
    buildEnd(error) {
      if (error || !existsSync(folder)) return
      const replaced = listFiles().filter((path) => path !== LIST && !isHashed(path))
      for (const path of replaced) rmSync(join(folder, path))
    },
    writeBundle(_, bundle) {
      const list = join(folder, LIST)
      const known = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : {}
      const former: Record<string, number> = {}
      for (const path of listFiles().filter((path) => isHashed(path) && !(path in bundle))) {
        const since = Number(known[path] ?? Date.now())
        if (Date.now() - since > LONGEST_STAY) rmSync(join(folder, path))
        else former[path] = since
      }
      writeFileSync(list, JSON.stringify(former))
    },
  }
}
