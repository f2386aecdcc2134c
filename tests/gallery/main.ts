/*
 * Starts the gallery in the browser: sets the routes, theme and back stack, loads the English
 * texts and mounts the gallery beside the hosts for dialogs and overlays.
 */
import { createApp, h } from 'vue'
import { loadLocalization } from '@/core/translations'
import DialogHost from '@/ui/dialogs/DialogHost.vue'
import OverlayHost from '@/ui/overlay/OverlayHost.vue'
import { backStack } from '@/ui/page-stack/back-stack'
import { pages } from '@/ui/page-stack/pages'
import PageStackView from '@/ui/page-stack/PageStackView.vue'
import { startTheme } from '@/ui/theme'
import Gallery from './Gallery.vue'

pages.routes = {
  '/page': { page: () => import('./SamplePage.vue') },
  '/tabs': { page: () => import('./SampleTabs.vue') },
  '/contracts': { page: () => import('./ContractList.vue') },
  '/conversation': { page: () => import('./ConversationPage.vue') },
  '/section': { page: () => import('./SectionPage.vue') },
}

startTheme()
backStack.start()
// Mounting waits for this, so nothing is drawn before the texts are there.
await loadLocalization({ languageCode: 'en', countryCode: 'US' })
createApp(() => [h(PageStackView, () => h(Gallery)), h(DialogHost), h(OverlayHost)]).mount('#app')

// The address "#menus" opens that section at once.
const section = location.hash.slice(1)
// Without a hash the section is empty and the gallery stays on top.
if (section) await pages.push('/section', section)
