/*
 * Sets up how Vite serves and builds the app. Version, app id and build come from package.json and
 * reach the code as the constant __APP_INFO__, so they are changed there and not here. The base is
 * relative, so the built files find each other under whatever path they lie.
 */
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { codeByStep } from './scripts/code-by-step.ts'
import { keepFormerBuilds } from './scripts/former-builds.ts'

const { version, config } = JSON.parse(
  readFileSync(new URL('package.json', import.meta.url), 'utf8'),
) as { version: string; config: { appId: string; build: string } }

/** Gives every Vant component that a module imports by name its style sheet. */
function vantStyles(): Plugin {
  const imports = /import\s*\{([^}]+)\}\s*from\s*['"]vant['"]/g
  return {
    name: 'vant-styles',
    enforce: 'post',
    transform(code, id) {
      if (id.includes('/node_modules/') || !code.includes('vant')) return
      const names = [...code.matchAll(imports)].flatMap((match) => (match[1] ?? '').split(','))
      // An import of "PullRefresh as Pull" gives PullRefresh, then pull-refresh, then
      // vant/es/pull-refresh/style/index. The first letter gets no hyphen, since \B doesn't match
      // at the start of a word. A name without such a file, as of a plain function, drops out
      // here; importing it would break the build.
      const sheets = names
        .map((name) => name.trim().split(/\s/)[0] ?? '')
        .map((name) => name.replace(/\B([A-Z])/g, '-$1').toLowerCase())
        .map((name) => `vant/es/${name}/style/index`)
        .filter((path) => existsSync(new URL(`node_modules/${path}.mjs`, import.meta.url)))
      // Returning nothing leaves the module as it is.
      if (!sheets.length) return
      return { code: `${sheets.map((path) => `import '${path}'\n`).join('')}${code}`, map: null }
    },
  }
}

/**
 * What the bundler would tell reads like a fault: how long its parts have taken, and which code it needn't load later.
 */
const rolldownOptions = { checks: { bundlerTimings: false, ineffectiveDynamicImport: false } }

export default defineConfig({
  base: './',
  plugins: [vue(), vantStyles(), codeByStep(), keepFormerBuilds()],
  resolve: { alias: { '@': fileURLToPath(new URL('src', import.meta.url)) } },
  define: {
    __APP_INFO__: JSON.stringify({
      name: '岚栩ERP',
      id: config.appId,
      version,
      build: config.build,
    }),
  },
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  worker: { format: 'es', rolldownOptions },
  build: {
    chunkSizeWarningLimit: 1000,
    rolldownOptions,
  },
})
