/*
 * Lists device bindings and gives each row the actions that its status allows. An action posts to
 * the server first and touches the list only after success, so the rows never run ahead of what
 * was accepted. After a failure the list is loaded anew instead. The session is taken once, when
 * the object is created, so somebody must be signed in by then.
 */
import { textOf, type JsonMap } from '@/core/json'
import { readFields, type FieldValues } from '@/core/record-fields'
import { currentSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import { translateKey, withCaption } from '@/core/translations'
import { PagedRows } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { showErrorToast, showFailure, showSuccessToast } from '@/ui/overlay'

/**
 * Serves twice: readFields converts the rows of the server by it, and DeviceBinding takes its type
 * from it.
 */
const fields = {
  id: 'integer',
  device_id: 'text',
  status: 'integer',
  name: 'text',
  remark: 'text',
  created_at: 'date',
} as const

export type DeviceBinding = FieldValues<typeof fields>

/**
 * The server's numbers for the status; bind/check sends them back as the wanted state.
 */
export const bindingStates = { applied: 0, bound: 1, unbound: 2 } as const

/** The devices that somebody wants to sign in with, for the administrators. */
export class DeviceBindings {
  readonly list = new PagedRows<DeviceBinding>({
    rowKey: ({ id }) => id ?? 0,
    query: ({ signal }) => this.loadDeviceBindings(signal),
    rowActions: (binding) => this.actionsOf(binding),
    hasMenus: true,
  })
  /**
   * Set after the list, whose query reads it; so the list must not load while it is being
   * constructed.
   */
  private readonly session = currentSession()

  /** They all come at once. */
  private async loadDeviceBindings(signal: AbortSignal) {
    try {
      const rows = await this.session.loadDataList('bind/list', { data: {}, signal })
      return rows.map((row) => readFields(row, fields))
    } catch (cause) {
      const caption = translateKey('common.device_bind_fetch_failed')
      throw new Error(`${caption}:\n${reasonOf(cause)}`, { cause })
    }
  }

  /**
   * Passing leads from applied or unbound to bound, and cancelling from bound to unbound. A bound
   * device offers no deletion: it has to be unbound first. An unknown or empty status gets no
   * actions.
   */
  private actionsOf(binding: DeviceBinding): SwipeAction[] {
    const { applied, bound, unbound } = bindingStates
    // Rejecting and unbinding are the same step for the server, status 2; just the titles differ.
    const check = (key: string, status: number): SwipeAction => ({
      title: translateKey(key),
      colour: status === bound ? 'green' : 'orange',
      action: () => this.checkDeviceBinding(binding, status),
    })
    const remove = {
      title: translateKey('common.delete'),
      dangerous: true,
      confirmText: translateKey('common.delete_confirm'),
      action: () => this.deleteDeviceBinding(binding),
    }
    const pass = check('common.passed', bound)
    if (binding.status === applied) return [remove, check('common.rejected', unbound), pass]
    if (binding.status === bound) return [check('common.bind_cancel', unbound)]
    return binding.status === unbound ? [remove, pass] : []
  }

  private async checkDeviceBinding(binding: DeviceBinding, status: number) {
    const { id, device_id } = binding
    if (await this.post('bind/check', { id, device_id, status })) {
      // A copy with the same id takes the old row's place, and its actions follow the new status:
      // after passing, 0 becomes 1 and only cancelling is left.
      this.list.putRow({ ...binding, status })
    }
  }

  private async deleteDeviceBinding({ id, device_id }: DeviceBinding) {
    // Falls back to 0 as rowKey does, so both name the same row.
    if (await this.post('bind/delete', { id, device_id })) this.list.removeRows([id ?? 0])
  }

  /** A refusal may come inside the result. The list then shows what others have done meanwhile. */
  private async post(path: string, data: JsonMap) {
    try {
      const answer = await this.session.writeData(path, { data })
      // No answer at all counts as a refusal, too; an empty text here means success.
      const refusal = answer ? textOf(answer.err_msg) : translateKey('common.request_exception')
      if (!refusal) {
        showSuccessToast(translateKey('common.bind_result_success'))
        return true
      }
      showErrorToast(withCaption('common.bind_result_failed', refusal))
    } catch (error) {
      showFailure(error, translateKey('common.bind_result_error'))
    }
    // Not awaited: the caller learns of the failure without waiting for the reload.
    void this.list.refresh()
    return false
  }
}
