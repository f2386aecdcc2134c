/*
 * Downloads an upgrade package into the app's storage, shows the progress meanwhile, and then
 * opens the file. A failed download and a file that cannot be opened end in different error
 * messages.
 */
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { downloadServerFile } from '@/core/transfers/files'
import { translateKey } from '@/core/translations'
import { files } from '@/platform/files'
import { openFile } from '@/platform/open-file'
import { dismissLoading, showErrorToast, showLoading, showProgressToast } from '@/ui/overlay'
import type { UpgradeInfo } from './upgrade-info'

const messages = {
  fileNotFound: 'common.file_not_found',
  permissionDenied: 'common.file_permission_denied',
  noAppToOpen: 'common.file_no_app_to_open',
}

/** Gets the package of a newer version and hands it to the phone's installer. */
export class PackageDownload extends Model {
  downloading = false

  async downloadUpgradePackage({ url, fileName }: UpgradeInfo) {
    // A second call during a download does nothing; the flag is cleared in the finally block, so a
    // failure does not block the next try.
    if (this.downloading) return
    this.downloading = true
    const path = `download/upgrade/${fileName}`
    showLoading({ text: translateKey('common.downloading'), closeOnTap: false })
    try {
      // The file name does not contain the version, so a package from an earlier upgrade could lie
      // at the same path.
      await files.remove('storage', path)
      const complete = await downloadServerFile(url, path, { onProgress: showProgress })
      if (!complete) throw new Error(`no package at ${url}`)
      dismissLoading()
      await openUpgradePackage(path)
    } catch (error) {
      debugLog('upgrade package: ', error)
      showErrorToast(translateKey('common.upgrade_download_error'))
    } finally {
      this.downloading = false
    }
  }
}

function showProgress(received: number, total: number) {
  // Without a known total there is no fraction to show, and the division would fail to give one.
  if (total <= 0) return
  const fraction = received / total
  showProgressToast(fraction, `${Math.round(fraction * 100)}%`)
}

async function openUpgradePackage(path: string) {
  const { kind, message } = await openFile('storage', path)
  if (kind === 'done') return
  // Only an error brings a message of its own; the other kinds are looked up in the table above.
  const text =
    kind === 'error'
      ? `${translateKey('common.file_open_error')}${message}`
      : translateKey(messages[kind])
  showErrorToast(text)
}
