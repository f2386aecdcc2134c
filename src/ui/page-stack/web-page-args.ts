import { openInBrowser } from '@/platform/links'
import { pages } from './pages'

/** Argument of the in-app web page "/web": an address of the app's own and a translated title. */
export class WebPageArgs {
  constructor(
    readonly address: string,
    readonly title: string,
  ) {}
}

/**
 * Shows a page that comes with the app below a title bar. Any other goes to the browser: its host may forbid frames, and
 * on an iPhone it would reach the phone itself through one.
 */
export async function openWebPage(address: string, title: string): Promise<void> {
  const isOwn = new URL(address, location.href).host === location.host
  if (isOwn) await pages.push('/web', new WebPageArgs(address, title))
  else await openInBrowser(address)
}
