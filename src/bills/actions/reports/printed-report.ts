import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { AttachmentFile } from '@/ui/attachments/attachment-file'
import {
  getAttachmentCopy,
  openDownloadedFile,
  shareDownloadedFile,
} from '@/ui/attachments/downloads'
import { readNamedFile } from '@/platform/open-file'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'

const PAUSE = 1000

/** A report that the server prints in its own time: as long as the page loads. */
export class PrintedReport extends Page {
  readonly file: AttachmentFile
  private readonly session = currentSession()

  constructor(guid: string, title: string) {
    super()
    const name = `${title.replace(/[\\/:*?"<>|]/g, '_')}.xls`
    const url = `/file/report/${guid}?name=${encodeURIComponent(name)}`
    this.file = new AttachmentFile('file', { guid, name, url })
  }

  async open() {
    const path = await getAttachmentCopy(this.file)
    if (path) await openDownloadedFile(path)
  }

  async share() {
    const path = await getAttachmentCopy(this.file)
    if (path) await shareDownloadedFile(path, this.file.name)
  }

  async sendByMail() {
    const path = await getAttachmentCopy(this.file)
    if (path) await pages.push('/mail/compose', { files: [await readNamedFile('storage', path)] })
  }

  protected override async load() {
    while (!(await this.isReady())) await new Promise((resolve) => setTimeout(resolve, PAUSE))
  }

  private async isReady() {
    const { session, signal, file } = this
    try {
      await session.getRequest(`/file/report-check/${file.guid}`, { basePath: '', signal })
      return true
    } catch (error) {
      // Neither a report that isn't there yet nor a lost connection is the end.
      const isBroken = error instanceof RequestError && (error.status ?? 0) >= 500
      if (this.closed || session.ended || isBroken) throw error
      return false
    }
  }
}
