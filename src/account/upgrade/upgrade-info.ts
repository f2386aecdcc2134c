/*
 * Asks the server for the newest version of this app and turns the answer into values that the
 * download can use. Undefined means that there is nothing to offer, while a refusal is thrown.
 */
import { currentSession } from '@/core/session'
import { isJsonMap, textOf } from '@/core/json'
import { findRefusal } from '@/core/requests'
import { getPackageInfo } from '@/platform/app-info'
import { appCode } from './versions'

export interface UpgradeInfo {
  version: string
  description: string
  /** Absolute address of the package. */
  url: string
  fileName: string
}

/** The version that the server offers, if it offers one that can be downloaded. */
export async function fetchUpgradeInfo(): Promise<UpgradeInfo | undefined> {
  const app = appCode(await getPackageInfo())
  const response = await currentSession().getRequest('upgrade/check-version', {
    basePath: '/',
    queryParameters: { app },
  })
  // Looked for before the status, because any status other than 200 counts below as no offer and
  // would hide the refusal.
  const refused = await findRefusal(new Blob([response.body]))
  if (refused) throw refused
  const answer = response.status === 200 ? response.json() : undefined
  const { version, description, url } = isJsonMap(answer) ? answer : {}
  if (!textOf(version) || !textOf(url)) return undefined
  return {
    version: textOf(version),
    description: textOf(description),
    url: currentSession().resolveServerUrl(textOf(url)),
    fileName: `zarn_${app}.apk`,
  }
}
