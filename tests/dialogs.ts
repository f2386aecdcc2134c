import type { Page } from '@playwright/test'

/** The open dialogs and sheets, without those that are just closing. */
export const dialogs = (page: Page, options: { name?: string | RegExp } = {}) =>
  page.getByRole('dialog', options).and(page.locator(':not([inert])'))
