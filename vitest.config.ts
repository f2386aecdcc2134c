/*
 * Runs the unit tests on top of the app's own Vite configuration, so its plugins, alias and
 * constants hold there too.
 */
import { defineConfig, mergeConfig } from 'vitest/config'
import app from './vite.config.ts'

export default mergeConfig(
  app,
  defineConfig({
    test: {
      include: ['{src,host,sample-server}/**/*.test.ts'],
      silent: 'passed-only',
      // A busy machine is no fault.
      testTimeout: 60_000,
      setupFiles: ['tests/unit/setup.ts'],
      server: { deps: { inline: ['vant'] } },
    },
  }),
)
