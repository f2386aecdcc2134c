import { translateKey } from '@/core/translations'

const octet = String.raw`(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)`
const ipv4Address = String.raw`${octet}(?:\.${octet}){3}`
const hostName = String.raw`[a-z\d][a-z\d-]{1,62}(?:\.[a-z\d][a-z\d-]{0,62})+`
const serverHost = new RegExp(`${ipv4Address}|${hostName}`, 'i')
const address = /^(https?:\/\/)?([^\s/:?#]+)(?::(\d+))?(?:[/?#].*)?$/i

/**
 * Takes an address apart that was typed or copied from a browser: its host, with the scheme if that is not the usual one,
 * and its port if it names one.
 */
export function readServerAddress(text: string) {
  // Chinese keyboards write stops and colons of their own.
  const typed = text.trim().normalize('NFKC').replaceAll('。', '.')
  const [, scheme = '', host = '', port] = address.exec(typed) ?? []
  if (!serverHost.test(host) || !isAddress(host, port)) return undefined
  const isSecure = scheme.toLowerCase() === 'https://'
  return { host: isSecure ? `https://${host}` : host, port: port ? Number(port) : undefined }
}

function isAddress(host: string, port = '') {
  try {
    const { hostname } = new URL(`http://${host}:${port}`)
    // Of numbers that are no whole address, "192.168.1" for one, the system makes the address of another machine.
    return hostname === host || !/^[\d.]+$/.test(hostname)
  } catch {
    return false
  }
}

/** Message for a text without an IPv4 address or a host name of two or more labels; an empty one passes. */
export function validateServerHost(text: string) {
  return !text || readServerAddress(text) ? undefined : translateKey('common.server_host_invalid')
}

/** Message for a number that no server can have as its port; an empty text and other texts pass. */
export function validateServerPort(text: string) {
  const port = Number(text)
  return port < 0 || port > 65_535 ? translateKey('common.server_port_invalid') : undefined
}
