/*
 * Walks through three forms of the gallery, once as a phone and once as a tablet with a dark color
 * scheme, and leaves a picture of each in /tmp/forms. A form that doesn't show in time fails the
 * test, but nothing compares the pictures or the typed value: they are there to be looked at.
 */
import { expect, testWithServer as test } from './gallery.ts'
for (const [name, options] of Object.entries({
  phone: { viewport: { width: 375, height: 812 }, isMobile: true, hasTouch: true, locale: 'de-DE' },
  tablet: { viewport: { width: 1024, height: 768 }, hasTouch: true, colorScheme: 'dark' },
} as const)) test.describe(name, () => {
  test.use(options as never)
  test('shots', async ({ page, gallery }) => {
    // Triples the time limit, as the three waits for a form may take 40 seconds each.
    test.slow()
    await page.goto(gallery)
    await page.getByRole('button', { name: name === 'phone' ? '中文' : 'English' }).tap()
    if (name === 'tablet') await page.getByRole('button', { name: /dark|深色/i }).first().tap().catch(() => {})
    await page.getByRole('button', { name: 'forms' }).tap()
    await page.getByRole('button', { name: 'read only' }).tap()
    await expect(page.locator('.form-view')).toBeVisible({ timeout: 40000 })
    await page.waitForTimeout(1500)
    await page.screenshot({ path: `/tmp/forms/${name}-readonly.png` })
    await page.getByRole('button', { name: 'sale', exact: true }).tap()
    await expect(page.locator('.form-view')).toBeVisible({ timeout: 40000 })
    await page.waitForTimeout(1500)
    const rate = page.locator('[data-field=exchangerate] input')
    await rate.tap()
    await page.keyboard.type('71')
    // Puts the caret between 7 and 1, so that the comma and the 2 land there: in an empty field,
    // 71 becomes 7,21.
    await page.keyboard.press('ArrowLeft')
    await page.keyboard.type(',2')
    console.log(name, 'typed 7,21 ->', await rate.inputValue())
    await page.screenshot({ path: `/tmp/forms/${name}-edit.png` })
    await page.getByRole('button', { name: 'every-editor', exact: true }).tap()
    await expect(page.locator('[data-field=freechoice]')).toBeVisible({ timeout: 40000 })
    await page.locator('[data-field=freechoice] [role=combobox]').tap()
    await page.getByRole('dialog').getByRole('searchbox').fill('Neon pink')
    await page.waitForTimeout(800)
    await page.screenshot({ path: `/tmp/forms/${name}-free.png` })
  })
})
