import { afterAll } from 'vitest'
import './unit-test-plugins.ts'
import { installStreamOpener } from '@/platform/streams'
import { nodeStreams } from './node-streams.ts'

installStreamOpener(nodeStreams())

// A connection that closes behind the last test still logs it; the runner takes that for an error.
afterAll(() => {
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const) console[level] = () => {}
})
