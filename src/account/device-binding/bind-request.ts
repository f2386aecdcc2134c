/*
 * Collects a name, a mobile number and a reason, and posts them with the device's id to the
 * default server. The items check their own texts, and nothing is sent until they all pass.
 * Refusals and broken connections end in the same error toast, and the items keep their texts for
 * another try.
 */
import { textOf } from '@/core/json'
import { Model } from '@/core/model'
import { ServerRequests } from '@/core/requests'
import { serverList } from '@/core/servers'
import { reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { deviceType } from '@/platform/device'
import { checkFormItems, TextFormItem } from '@/ui/form-items/form-items'
import { showErrorToast, showSuccessToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'

/**
 * Eleven digits: 1, two that form an accepted beginning, and eight more. 13800000007 splits into
 * 1, 38 and 00000007; 154 is left out.
 */
const mobileNumber = /^1([3789]\d|4[5-9]|5[0-35-9]|6[2567])\d{8}$/

/**
 * A check answers undefined for a good text, else the problem to show.
 */
const required = (key: string) => (text: string) => (text.trim() ? undefined : translateKey(key))

const validateMobile = (text: string) =>
  mobileNumber.test(text.trim()) ? undefined : translateKey('common.mobile_invalid')

const item = (key: string, checks: TextFormItem['options']['checks'], lines = 1) =>
  new TextFormItem({ label: translateKey(key), checks, lines })

/** Asks the administrators to let this device sign in. Nobody is signed in yet. */
export class BindRequest extends Model {
  readonly name = item('common.application_user', [required('common.name_required')])
  /**
   * An empty number fails both checks; the message of the first one shows, so their order matters.
   */
  readonly mobile = item('common.application_mobile', [
    required('common.mobile_required'),
    validateMobile,
  ])
  readonly reason = item('common.application_reason', [required('common.reason_required')], 3)

  constructor(private readonly deviceId: string) {
    super()
  }

  /** Whether the server has taken the request. */
  async submitBindRequest() {
    const { name, mobile, reason, deviceId } = this
    if (!checkFormItems([name, mobile, reason])) return false
    const data = {
      device_id: deviceId,
      name: name.text.trim(),
      mobile: mobile.text.trim(),
      device_type: deviceType,
      remark: reason.text.trim(),
    }
    try {
      // There is no session to send through, so this addresses the server directly.
      const server = new ServerRequests(serverList.defaultServer)
      const isSent = await runJob(translateKey('common.loading'), async ({ signal }) => {
        const answer = await server.writeData('bind/request', { data, signal })
        // Thrown inside the job, both kinds of refusal reach the catch below like a failed
        // connection.
        if (!answer) throw new Error(translateKey('common.request_exception'))
        if (textOf(answer.err_msg)) throw new Error(textOf(answer.err_msg))
        return true
      })
      // A cancelled job gives undefined: no toast, as the user knows.
      if (!isSent) return false
      showSuccessToast(translateKey('common.bind_success'))
      return true
    } catch (error) {
      showErrorToast(translateKey('common.bind_failed', reasonOf(error)))
      return false
    }
  }
}
