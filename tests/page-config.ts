import { fileURLToPath } from 'node:url'
import { defineConfig, mergeConfig } from 'vite'
import app from '../vite.config.ts'

const root = new URL('../', import.meta.url)

/** Settings of a page that is built like the app, but not shipped with it. */
export const pageConfig = (folder: string) =>
  mergeConfig(
    app,
    defineConfig({
      root: fileURLToPath(new URL(folder, root)),
      publicDir: fileURLToPath(new URL('public', root)),
      build: { outDir: fileURLToPath(new URL(`.cache/${folder}`, root)), emptyOutDir: true },
    }),
  )
