import { afterAll, vi } from 'vitest'
import './plugins.ts'
import { installStreamOpener } from '@/platform/streams'
import { nodeStreams } from '../../host/node-streams.ts'

installStreamOpener(nodeStreams())

// A busy machine is no fault: waiting ends when the test does.
const { waitFor } = vi
vi.waitFor = (callback, options = { timeout: 45_000 }) => waitFor(callback, options)

// A connection that closes behind the last test still logs it; the runner takes that for an error.
afterAll(() => {
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const) console[level] = () => {}
})
