/*
 * Checks what openMailLink does with a link's target and its visible text: open it at once, ask
 * first, ignore it, or begin a mail. The browser and the dialog are replaced, so the outcome of a
 * row can be told by counting calls.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { openInBrowser } from '@/platform/links'
import { panels } from '@/ui/dialogs/panels'
import { pages } from '@/ui/page-stack/pages'
import { openMailLink } from './mail-links'

vi.mock('@/platform/links', () => ({ openInBrowser: vi.fn(), openLink: vi.fn() }))
afterEach(() => vi.clearAllMocks())

// In the third column true expects an opening without a question, false a question, undefined
// neither. " bank.example/login " is trimmed and yields "bank.example"; ".trap.example" doesn't
// end in ".bank.example", so the user is asked.
it.each([
  ['https://shop.bank.example/a', 'https://www.Bank.example/login', true],
  ['https://bank.example/a', 'more about it', true],
  ['https://notbank.example/a', 'www.bank.example', false],
  ['https://trap.example/bank.example', 'https://bank.example', false],
  ['www.bank.example/a', 'more', true],
  ['https://trap.example/a', ' bank.example/login ', false],
  ['https://trap.example/a', 'bank.example', false],
  ['https://trap.example/a', 'bank.example/offer.pdf', false],
  ['https://trap.example/a', 'https://bank.zip', false],
  ['https://www.bank.example/a', 'Bank.example', true],
  ['https://bank.example/a', 'offer.pdf', true],
  ['https://bank.example/a', 'No. 12.50, see below', true],
  ['javascript:alert(1)', 'more', undefined],
])('the link to %s that reads %j opens at once: %s', async (href, text, isHonest) => {
  // The answer "no" keeps a questioned link closed, so false means one question and no opening.
  const question = vi.spyOn(panels, 'show').mockResolvedValue('no')
  await openMailLink(href, text)
  expect(question).toHaveBeenCalledTimes(isHonest === false ? 1 : 0)
  expect(openInBrowser).toHaveBeenCalledTimes(isHonest ? 1 : 0)
})

// "+" and "%2B" must give the same recipient, and the stray percent sign in "50%off" must survive
// the decoding.
it.each([
  ['mailto:maria%2Bsales@example.com?subject=x', 'maria+sales@example.com'],
  ['mailto:maria+sales@example.com', 'maria+sales@example.com'],
  ['mailto:50%off@example.com', '50%off@example.com'],
])('the link to %s begins a mail to %s', async (address, to) => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  await openMailLink(address, 'write')
  expect(push).toHaveBeenCalledWith('/mail/compose', { to })
})
