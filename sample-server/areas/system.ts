/*
 * Answers the calls that belong to no business module: version, language pack, feedback and the
 * upgrade check. Building the area puts one package into the store's files under a fresh guid. The
 * upgrade check later hands out a download path ending in that same guid, so both must use the one
 * object.
 */
import { randomUUID } from 'node:crypto'
import { call, jsonReply, Refusal, type Area } from '../calls.ts'
import { languagePack } from '../data/language-pack.ts'
import type { Store } from '../store.ts'

/** An archive without content: a phone refuses to install it, but the whole way there can be tried. */
const emptyPackage = Buffer.from(`504b0506${'00'.repeat(18)}`, 'hex')

export default (store: Store): Area => {
  const appPackage = {
    guid: randomUUID(),
    kind: '0',
    name: 'erp.apk',
    type: 'application/vnd.android.package-archive',
    content: emptyPackage,
  }
  store.files.set(appPackage.guid, appPackage)

  return {
    'system/version': call({}, () => ({ version: '5.2', fix_version: '13' })),

    'system/language-pack': call({}, () => languagePack),

    'system/feedback': call(
      {
        companyName: 'text?',
        linkMan: 'text?',
        email: 'text?',
        linkTel: 'text?',
        content: 'text',
      },
      ({ body }) => void store.feedback.push(body),
    ),

    '/upgrade/check-version': {
      method: 'GET',
      answer({ query }) {
        // An empty app is refused like a missing one, because both null and an empty text are
        // falsy.
        if (!query.get('app')) {
          throw new Refusal(400, { zh: '缺少参数 app', en: 'The parameter app is missing' })
        }
        return jsonReply({
          version: store.newestAppVersion,
          description: '修复已知问题，优化使用体验',
          url: `/file/download/0/${appPackage.guid}`,
        })
      },
    },
  }
}
