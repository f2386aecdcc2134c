// @vitest-environment jsdom
import { createApp, h, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { AttachmentFile } from './attachment-file'
import AttachmentPreviewSheet from './AttachmentPreviewSheet.vue'
import { getAttachmentCopy } from './downloads'

// The mock replaces the whole module, so no click here can start a download, and the calls can be
// counted.
vi.mock('./downloads', () => ({ getAttachmentCopy: vi.fn() }))
// jsdom has no setPointerCapture; a handler that calls it would throw without this stub.
Element.prototype.setPointerCapture = () => {}

test('a mouse draws the neighbours of a file in, and opens the one that it clicks', async () => {
  const attachment = new AttachmentFile('file', { name: 'a.pdf' })
  const attachments = [attachment, new AttachmentFile('file', { name: 'b.pdf' })]
  const place = document.createElement('div')
  const app = createApp(() => h(AttachmentPreviewSheet, { attachment, attachments }))
  app.mount(place)
  const picture = place.querySelector<HTMLElement>('.picture')

  // Each distance starts from the file that the row before it left: 15 pixels are too few to turn,
  // 25 lead to the second file, and a further 25 stay there because the list ends.
  for (const [distance, shown] of [
    [15, 'a.pdf'],
    [25, 'b.pdf'],
    [25, 'b.pdf'],
    [-25, 'a.pdf'],
    [-25, 'a.pdf'],
  ] as const) {
    const tell = (type: string, clientX: number) =>
      picture?.dispatchEvent(new PointerEvent(type, { clientX, isPrimary: true }))
    tell('pointerdown', 100)
    tell('pointermove', 100 + distance)
    tell('pointerup', 100 + distance)
    // A browser sends a click after the release; dispatched events bring none, so the test adds
    // it.
    picture?.click()
    await nextTick()
    expect(picture?.getAttribute('aria-label')).toBe(shown)
  }
  // Even the drag of 15 pixels, which turned nothing, must not count as a click.
  expect(getAttachmentCopy).not.toHaveBeenCalled()

  picture?.dispatchEvent(new PointerEvent('pointerdown', { isPrimary: true }))
  picture?.click()
  expect(getAttachmentCopy).toHaveBeenCalledExactlyOnceWith(attachment)
  app.unmount()
})
