// The app with hot reload, or a page of the tests, beside the sample server.
import { createServer } from 'vite'
import { desktopHost } from '../host/vite-plugin.ts'
import { startSampleCompany } from './sample-company.ts'

const [page] = process.argv.slice(2)
const server = await startSampleCompany()
const vite = await createServer({
  configFile: page && `${page}/vite.config.ts`,
  plugins: [desktopHost({ servers: [server] })],
  server: { host: '127.0.0.1', port: 9500 },
})
await vite.listen()
vite.printUrls()
console.log(`  Server: ${server.host}:${server.port}, user demo / demo123`)
