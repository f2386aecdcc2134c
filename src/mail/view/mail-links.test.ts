import { afterEach, expect, it, vi } from 'vitest'
import { openInBrowser } from '@/platform/links'
import { panels } from '@/ui/dialogs/panels'
import { openMailLink } from './mail-links'

vi.mock('@/platform/links', () => ({ openInBrowser: vi.fn(), openLink: vi.fn() }))
afterEach(() => vi.clearAllMocks())

it.each([
  ['https://shop.bank.example/a', 'https://www.Bank.example/login', true],
  ['https://bank.example/a', 'more about it', true],
  ['https://notbank.example/a', 'www.bank.example', false],
  ['https://trap.example/bank.example', 'https://bank.example', false],
  ['javascript:alert(1)', 'more', undefined],
])('the link to %s that reads %j opens at once: %s', async (href, textContent, isHonest) => {
  const question = vi.spyOn(panels, 'show').mockResolvedValue('no')
  await openMailLink({ href, textContent } as HTMLAnchorElement)
  expect(question).toHaveBeenCalledTimes(isHonest === false ? 1 : 0)
  expect(openInBrowser).toHaveBeenCalledTimes(isHonest ? 1 : 0)
})
