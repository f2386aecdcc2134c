import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { AttachmentFile } from '@/ui/attachments/attachment-file'
import { Page } from '@/ui/page'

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

  protected override async load() {
    while (!(await this.checkReportReady()))
      await new Promise((resolve) => setTimeout(resolve, PAUSE))
  }

  private async checkReportReady() {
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
