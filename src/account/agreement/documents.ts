import { deployment } from '@/core/deployment'
import { translateKey } from '@/core/translations'
import { openWebPage } from '@/ui/page-stack/web-page-args'

/** What users accept, by the translation key of its title. */
export const documents = {
  'common.user_agreement': deployment.userAgreementUrl,
  'common.privacy_agreement': deployment.privacyPolicyUrl,
}
export type DocumentTitle = keyof typeof documents

export function openDocument(title: DocumentTitle) {
  return openWebPage(documents[title], translateKey(title))
}
