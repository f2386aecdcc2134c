// npx tsx sample-server/main.ts [--port 9600] [--host 127.0.0.1]
import { parseArgs } from 'node:util'
import { samplePassword } from './data/users.ts'
import { startSampleServer } from './server.ts'

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '9600' },
    host: { type: 'string', default: '127.0.0.1' },
  },
})
/**
 * Options arrive as strings, so the port becomes a number here. The line printed below shows the
 * port that the server reports back.
 */
const { port } = await startSampleServer({ port: Number(values.port), host: values.host })
console.log(`Sample server: http://${values.host}:${port}, user demo / ${samplePassword}`)
