// The app with hot reload, or a page of the tests, beside the sample server.
import { createServer } from 'vite'
import { desktopHost } from '../host/vite-plugin.ts'
import { startMailServer } from '../sample-server/mail/mail-server.ts'
import { startSampleServer } from '../sample-server/server.ts'

const [page] = process.argv.slice(2)
const erp = await startSampleServer({ port: 9600 })
erp.store.mail.server = await startMailServer()
const vite = await createServer({
  configFile: page && `${page}/vite.config.ts`,
  plugins: [desktopHost({ servers: [{ name: 'Sample', host: '127.0.0.1', port: erp.port }] })],
  server: { host: '127.0.0.1', port: 9500 },
})
await vite.listen()
vite.printUrls()
console.log(`  Server: 127.0.0.1:${erp.port}, user demo / demo123`)
