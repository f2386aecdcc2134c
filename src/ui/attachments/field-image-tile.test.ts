// @vitest-environment jsdom
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { loadFieldImageBytes } from '@/core/transfers/pictures'
import FieldImageTile from './FieldImageTile.vue'
import PictureThumb from './PictureThumb.vue'

// Only the loader is replaced; the other exports stay real for the components that import them.
vi.mock('@/core/transfers/pictures', async (original) => ({
  ...(await original<object>()),
  loadFieldImageBytes: vi.fn(),
}))
/**
 * jsdom has no object URLs. The declared parameter gives the recorded calls a type, so that the
 * blob can be read below.
 */
const createAddress = vi.fn((_picture: Blob) => 'blob:picture')
URL.createObjectURL = createAddress
URL.revokeObjectURL = () => {}

test('a picture that has not come is no missing one; a tap asks for it again', async () => {
  // The first load fails and the second brings one byte, so an image can appear only if the tap
  // loads again.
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

test('a logo that was drawn can be seen, too', () => {
  // The bytes come without a name or type, so the SVG type must be found from their content.
  const app = createApp(() => h(PictureThumb, { picture: new TextEncoder().encode('<svg/>') }))
  app.mount(document.createElement('div'))
  expect(createAddress.mock.lastCall?.[0].type).toBe('image/svg+xml')
  app.unmount()
})
