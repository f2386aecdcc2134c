// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openInBrowser } from './links'

vi.mock('./runtime', () => ({ platformName: 'android' }))

test('on Android a link opens beside the app and never in place of it', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  // The page's own host counts as the app's, so `openLink` throws before it reaches `window.open`;
  // the web address below is the one call counted.
  await expect(openInBrowser(`${location.origin}/offer`)).rejects.toThrow('Could not launch')
  expect(open).not.toHaveBeenCalled()
  await openInBrowser('https://example.com/offer')
  expect(open).toHaveBeenCalledOnce()
})
