import { translateKey } from '@/core/translations'

const octet = String.raw`(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)`
const ipv4Address = `${octet}(?:\\.${octet}){3}`
const hostName = String.raw`[a-z\d][a-z\d-]{1,62}(?:\.[a-z\d][a-z\d-]{0,62})+`
// Not anchored: an address that was pasted with its scheme or port passes too.
const serverHost = new RegExp(`${ipv4Address}|${hostName}`, 'i')

/** Message for a text without an IPv4 address or a host name of two or more labels; an empty one passes. */
export function validateServerHost(text: string) {
  return !text || serverHost.test(text) ? undefined : translateKey('common.server_host_invalid')
}
