/*
 * Asks pickMailLabel for a label while the picker panel is mocked, first with words from the
 * sample server and then with an empty list of them, and checks both the answer and what the panel
 * was offered.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { pickMailLabel } from './labels'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

it('a label that was set by mistake can be taken off, and only such a one', async () => {
  const show = vi.spyOn(panels, 'show').mockResolvedValue({ key: '', text: 'common.clear' })
  const offered = () => Object(show.mock.lastCall?.[0].props)
  const texts = () => offered().items.map(({ text }: { text: string }) => text)
  // The mock picks the clear option, which pickMailLabel turns into an empty label, not into the
  // undefined of a user who chose nothing.
  expect(await pickMailLabel('订单')).toBe('')
  expect(texts()).toContain('common.clear')
  await pickMailLabel()
  expect(texts()).not.toContain('common.clear')

  // Without words of the company's own.
  server.disturb('mail/subject-notes', { body: '{"err_code":0,"result":[]}' })
  show.mockResolvedValue('')
  expect(await pickMailLabel('订单')).toBe('')
  expect(offered()).toMatchObject({ initialText: '订单', allowEmpty: true })
  server.disturb('mail/subject-notes')
})
