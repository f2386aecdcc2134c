import { expect, it, vi } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { parseMailRecord } from '../record/mail-record'
import { answerMail } from './answer'

const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))

it('passes on no mail whose text did not come', async () => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  server.disturb('/email/view/1', { loseAnswer: true })
  await answerMail(parseMailRecord({ id: 1 }), 'forward')
  expect(overlay.content?.text).toBe('common.request_error')
  expect(push).not.toHaveBeenCalled()
})
