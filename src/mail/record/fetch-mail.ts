import { shallowReactive } from 'vue'
import { isJsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { parseMailRecord } from './mail-record'

export async function fetchMailById(session: UserSession, id: number) {
  const answer = await session.getPostData('mail/get', { data: { id } })
  return isJsonMap(answer?.mail) ? shallowReactive(parseMailRecord(answer.mail)) : undefined
}
