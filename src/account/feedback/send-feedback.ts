/*
 * Posts the text with the signed-in user's company, name, e-mail and phone; details that are empty
 * go as null.
 */
import { currentSession } from '@/core/session'

/** Answers whether the server has taken it. */
export function sendFeedback(content: string) {
  const session = currentSession()
  const { company_name, personal_name, email, phone } = session
  return session.postForResult('system/feedback', {
    companyName: company_name || null,
    linkMan: personal_name || null,
    email: email || null,
    linkTel: phone || null,
    content,
  })
}
