import './unit-test-plugins.ts'
import { installStreamOpener } from '@/platform/streams'
import { nodeStreams } from './node-streams.ts'

installStreamOpener(nodeStreams())
