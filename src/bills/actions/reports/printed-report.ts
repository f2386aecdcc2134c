import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { findRefusal, RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { AttachmentFile } from '@/ui/attachments/attachment-file'
import { Page } from '@/ui/page'

const PAUSE = 1000

/** A report that the server prints in its own time: as long as the page loads. A long one can take many minutes. */
export class PrintedReport extends Page {
  readonly file: AttachmentFile
  /** Why the server can't be asked right now. */
  problem = ''
  private readonly session = currentSession()

  constructor(guid: string, title: string) {
    super()
    const name = `${title.replace(/[\\/:*?"<>|]/g, '_')}.xls`
    const url = `/file/report/${guid}?name=${encodeURIComponent(name)}`
    this.file = new AttachmentFile('file', { guid, name, url })
  }

  protected override async load() {
    while (!(await this.checkReportReady())) await pause(PAUSE)
  }

  private async checkReportReady() {
    const { session, signal, file } = this
    try {
      const path = `/file/report-check/${file.guid}`
      const { status, body } = await session.getRequest(path, { basePath: '', signal })
      this.problem = ''
      return status === 200 && !(await findRefusal(new Blob([body])))
    } catch (error) {
      if (this.closed || session.ended) throw error
      debugLog('report: ', error)
      // A refusal only says that the report isn't ready.
      this.problem = error instanceof RequestError && error.cause ? error.message : ''
      return false
    }
  }
}
