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

  read() {
    return this.handOver({ code: { text: '1' } })
  }
}

const topPage = () => pages.open.at(-1)

test('what opens after a scan stays when its own page leads on to another one', async () => {
  const page = async () => ({ default: {} })
  pages.routes = { '/scan': { page }, '/edit': { page }, '/view': { page } }
  const tab: ScanTab = { title: '', kind: 'card', handler: async () => pages.push('/edit') }
  void openScanPage({ tabs: [tab] })
  await expect.poll(() => topPage()?.name).toBe('/scan')
  const scan = topPage()
  const view = new View(tab, { ready: true }, (result) => scan && pages.close(scan, result))
  void view.read()
  await expect.poll(() => topPage()?.name).toBe('/edit')
  const edit = topPage()
  if (edit) pages.close(edit)
  void pages.push('/view')
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(pages.open.map(({ name }) => name)).toEqual(['/view'])
})
