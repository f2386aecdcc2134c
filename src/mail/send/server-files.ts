import { currentSession } from '@/core/session'
import { sendHttp } from '@/platform/http'

/** The kinds under which the server keeps the files of mails. */
export const BODY_KIND = 200
export const ATTACHMENT_KIND = 201

/** Whether an address leads to the company's server. Browsers leave out the usual port. */
export function isOnServer(address: string) {
  const server = currentSession().resolveServerUrl('/').toLowerCase()
  return [server, new URL(server).href].some((start) => address.toLowerCase().startsWith(start))
}

/** A file of the server; undefined when it hasn't got it. The address alone opens it, the token stays here. */
export async function fetchServerFile(address: string, signal?: AbortSignal) {
  const { status, headers, body } = await sendHttp({
    method: 'GET',
    url: currentSession().resolveServerUrl(address),
    signal,
  })
  const type = headers.get('content-type') ?? ''
  return status === 200 ? new Blob([body], { type }) : undefined
}
