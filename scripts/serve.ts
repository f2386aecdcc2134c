// The desktop host, with the connection preset: to the company's server that is named, else to a sample server beside it.
import { fileURLToPath } from 'node:url'
import { startHost } from '../host/server.ts'
import { onPort, startSampleCompany } from './sample-company.ts'

const [address] = process.argv.slice(2)

function readAddress(text: string) {
  const [, host, port = '9600'] = /^((?:https:\/\/)?[^\s:/]+)(?::(\d+))?$/.exec(text) ?? []
  if (host) return { name: host, host, port: Number(port) }
  console.error(`"${text}" is no server: write it as erp.example.com:9600.`)
  return process.exit(1)
}

const server = address ? readAddress(address) : await startSampleCompany()
const host = await onPort(9500, (port) =>
  startHost({ port, root: fileURLToPath(new URL('../dist', import.meta.url)), servers: [server] }),
)

const signIn = `
  Sign in:   demo / demo123   (boss, buyer, warehouse and accountant have the same password)`
console.log(`
  The app:   http://127.0.0.1:${host.port}${address ? '' : signIn}
  Server:    ${server.host}:${server.port}

  Ctrl+C stops all.`)
