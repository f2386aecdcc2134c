/*
 * Maps the paths of the mail pages to loaders that import each page on demand; importing this
 * table also runs `module-handler` for its side effects.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import './module-handler'

/**
 * Shared, so that both search paths open the same page.
 */
const search = () => import('./list/MailSearchPage.vue')

export const routes: PageRoutes = {
  '/mail': { page: () => import('./list/MailListPage.vue') },
  '/mail/quick_search': { page: search },
  '/mail/search': { page: search },
  '/mail/search_attachment': { page: () => import('./attachments/AttachmentSearchPage.vue') },
  '/mail/view': { page: () => import('./view/MailViewPage.vue') },
  '/mail/compose': { page: () => import('./compose/MailComposePage.vue') },
  '/mail/translation': { page: () => import('./translation/MailTranslationPage.vue') },
}
