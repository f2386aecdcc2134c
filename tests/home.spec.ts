/*
 * Walks through a working day in one signed-in session: a list to approve, a warning, the quick
 * launch and a chart. The steps share one stack of pages, so each page opened is closed again with
 * goBack before the home page is used. The reload in the middle shows that the changed quick
 * launch was kept.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'

test.use({ viewport: { width: 375, height: 812 }, hasTouch: true, isMobile: true })

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const quickLaunch = (page: Page) =>
  page.getByRole('navigation', { name: 'Quick launch' }).getByRole('button')

/** Closes the page on top. */
async function goBack(page: Page) {
  const open = page.locator('.page-holder')
  const count = await open.count()
  // Pages below stay in the document with their own Back buttons, so the last one counts. The next
  // step must wait until the page has gone.
  await button(page, 'Back').last().click()
  await expect(open).toHaveCount(count - 1)
}

test('the working day starts on the home page', async ({ page, address }) => {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page)
  const title = page.locator('.page-holder h1')

  await button(page, /Contracts to approve/).click()
  await expect(title).toContainText('Contracts to approve')
  await goBack(page)

  // What a warning counts is what its list holds.
  await button(page, 'More').first().click()
  const warning = page.getByRole('listitem').filter({ hasText: 'Credit limit below 10,000' })
  // Read before the tap, to be compared with the number of rows in the list.
  const count = Number(await warning.locator('.count-badge').textContent())
  await warning.click()
  await expect(title.last()).toContainText('Credit limit below 10,000')
  await expect(page.locator('[data-page="/customer"]').getByRole('listitem')).toHaveCount(count)
  await goBack(page)
  await goBack(page)

  await expect(quickLaunch(page)).toHaveText([
    'Customer',
    'Mail',
    'Product',
    'Approval',
    'Quotation',
  ])
  await page.getByRole('tab', { name: 'Me', exact: true }).click()
  await button(page, /Settings/).click()
  await button(page, 'Quick launch').click()
  // Moves Quotation before Approval. The next taps take Customer out and put Sales contract at the
  // end, which gives the order expected after the reload.
  await button(page, 'Quotation').press('ArrowLeft')
  await button(page, 'Customer').click()
  await button(page, 'Sales contract').click()
  await button(page, 'Save').click()
  await goBack(page)
  await goBack(page)
  await page.reload()
  await expect(quickLaunch(page)).toHaveText([
    'Mail',
    'Product',
    'Quotation',
    'Approval',
    'Sales contract',
  ])

  await page.getByRole('tab', { name: 'Statistics' }).click()
  await page.getByRole('tab', { name: 'Opportunities' }).click()
  const chart = page.getByRole('figure').filter({ hasText: 'Contracts by mode of transport' })
  await expect(chart.locator('svg')).toBeVisible()
  await expect(chart.locator('dl > div').first()).toHaveText(/^By sea\s*\d+$/)
})
