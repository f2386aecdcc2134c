import { defineConfig } from '@playwright/test'

export default defineConfig({
  testDir: 'tests',
  testMatch: '*.spec.ts',
  outputDir: '.cache/test-results',
  reporter: [['list'], ['json', { outputFile: '.cache/reports/end-to-end.json' }]],
  timeout: 120_000,
  // A busy machine is no fault.
  expect: { timeout: 45_000 },
  workers: '100%',
  fullyParallel: true,
  // A busy machine may be late once; a fault is there again.
  retries: process.env.CI ? 1 : 0,
  use: {
    locale: 'zh-CN',
    launchOptions: {
      executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
      args: ['--disable-quic', '--disable-background-networking', '--disable-component-update'],
    },
    screenshot: 'only-on-failure',
  },
})
