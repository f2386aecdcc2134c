// @vitest-environment jsdom
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { loadFieldImageBytes } from '@/core/transfers/pictures'
import FieldImageTile from './FieldImageTile.vue'

vi.mock('@/core/transfers/pictures', () => ({ loadFieldImageBytes: vi.fn() }))
URL.createObjectURL = () => 'blob:picture'
URL.revokeObjectURL = () => {}

test('a picture that has not come is no missing one; a tap asks for it again', async () => {
  vi.mocked(loadFieldImageBytes)
    .mockRejectedValueOnce(new Error('no network'))
    .mockResolvedValueOnce(new Uint8Array([1]))
  const place = document.createElement('div')
  const app = createApp(() => h(FieldImageTile, { image: 'picture-7', editable: true }))
  app.mount(place)
  const tile = place.querySelector('button')
  await vi.waitFor(() => expect(tile?.textContent).toContain('broken_image'))
  tile?.click()
  await vi.waitFor(() => expect(tile?.querySelector('img')).not.toBeNull())
  app.unmount()
})
