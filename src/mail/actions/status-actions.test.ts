import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { fetchMailById } from '../record/fetch-mail'
import { boxIds } from '../record/mail-record'
import { blockMail } from './status-actions'

const server = await connectSampleServer()
const session = await login('demo123', 'demo')
await startSignedInSession(session)

it.each([
  ['a customer', 7, boxIds.deleted],
  ['the colleagues', -8, boxIds.deleted],
  ['the deleted ones', boxIds.deleted, boxIds.destroyed],
])(
  'deletes the mail of a blocked sender like any other, from the box of %s',
  async (_, from, to) => {
    vi.spyOn(panels, 'show').mockResolvedValue('yes')
    const user = users.find(({ code }) => code === 'demo')
    const [stored] = user ? await server.store.mail.mailsOf(user) : []
    if (!stored) throw new Error('no mail')
    stored.group_id = from
    const mail = await fetchMailById(session, stored.id)
    if (!mail) throw new Error('no mail')
    await blockMail(mail, 'sender', () => {})
    expect(stored.group_id).toBe(to)
  },
)
