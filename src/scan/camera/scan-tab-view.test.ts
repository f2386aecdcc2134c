// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { pages } from '@/ui/page-stack/pages'
import { openScanPage, type ScanTab } from '../open'
import { ScanTabView } from './scan-tab-view'

class View extends ScanTabView {
  protected readonly pictureWidth = 1

  protected override async resultOf(file: File) {
    return { file }
  }

  /**
   * Widens the protected method to a public one, so that the test can call it.
   */
  override handOver(file: { file: File }) {
    return super.handOver(file)
  }
}

const names = () => pages.open.map(({ name }) => name)

test('what a scan leads to takes the place of the scan page, and can lead on', async () => {
  const page = async () => ({ default: {} })
  pages.routes = { '/scan': { page }, '/edit': { page }, '/view': { page } }
  // The outer function is the handler's work; the one it answers opens the next page.
  const handler: ScanTab['handler'] = async () => () => pages.push('/edit')
  const tab: ScanTab = { title: '', kind: 'card', handler }
  void openScanPage({ tabs: [tab] })
  await expect.poll(names).toEqual(['/scan'])

  // Closing all pages stands for the end of the scan page. Were "/edit" pushed before that, it
  // would be closed too and the poll below would never see it.
  const view = new View(tab, { ready: true }, () => pages.closeAll())
  await view.handOver({ file: new File(['card'], 'card.jpg') })
  await expect.poll(names).toEqual(['/edit'])
  pages.closeAll()
  void pages.push('/view')
  await expect.poll(names).toEqual(['/view'])
})
