import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { showCenteredToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'

/** `scan` reads a code, `card` takes a photo. */
type ScanKind = 'scan' | 'card'

export interface DetectedCode {
  text: string
}

/** A code, or on a card tab the picture. */
export interface ScanResult {
  code?: DetectedCode
  file?: File
}

export interface ScanTab {
  /** Shown when there are several tabs. */
  title: string
  kind: ScanKind
  /** Does something with the result; the scan page closes when that is done. What it answers comes after that. */
  handler: (result: ScanResult) => Promise<(() => unknown) | void>
}

export interface ScanPageOptions {
  tabs: ScanTab[]
}

/** Lets the user scan; answers what the handler of a tab got, or nothing when the user left. */
export function openScanPage(options: ScanPageOptions): Promise<ScanResult | undefined> {
  return pages.push<ScanResult>('/scan', options)
}

/** The text of a scanned code; empty when there is none. */
export async function scanCodeText(): Promise<string> {
  let text = ''
  const tab: ScanTab = {
    title: translateKey('common.scan'),
    kind: 'scan',
    async handler({ code }) {
      text = code?.text ?? ''
      if (!text) showCenteredToast(translateKey('common.result_empty'))
    },
  }
  await openScanPage({ tabs: [tab] }).catch(debugLog)
  return text
}
