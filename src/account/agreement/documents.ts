import { deployment } from '@/core/deployment'
import { translateKey } from '@/core/translations'
import { pages } from '@/ui/page-stack/pages'
import { WebPageArgs } from '@/ui/page-stack/web-page-args'

export function openUserAgreement() {
  const title = translateKey('common.user_agreement')
  return pages.push('/web', new WebPageArgs(deployment.userAgreementUrl, title))
}

export function openPrivacyPolicy() {
  const title = translateKey('common.privacy_agreement')
  return pages.push('/web', new WebPageArgs(deployment.privacyPolicyUrl, title))
}
