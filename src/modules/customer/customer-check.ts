import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { Bill } from '@/bills/model/bill'
import { loadCached } from '@/forms/load-cached'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorToast, showSuccessToast } from '@/ui/overlay'

/** Where the server looks for customers that the company knows already. */
const places = { customer: '0', contacts: '1', customTables: '2' }

const firstQuestion: JsonMap = { is_email_suf: false, result: false, call_point: 0 }

/**
 * Lets the server compare a customer with those that it knows. It may ask the user, and then goes on from the point that
 * it names. Answers whether the customer may be saved.
 */
export async function checkCustomerBeforeSave(bill: Bill, point = firstQuestion): Promise<boolean> {
  const { is_email_suf, result, call_point } = point
  const confirm = { is_end: false, is_email_suf, result, call_point }
  const data = { ...(await buildCheck(bill)), confirm }
  const answer = (await bill.session.getPostData('customer/check', { data })) ?? {}
  const message = textOf(answer.pop_info)
  if (answer.is_end === true) {
    showSuccessToast(message)
    return answer.result !== true
  }
  const question = textOf(answer.confirm_info)
  if (question && (await showConfirmDialog(question)) === 'yes') {
    return checkCustomerBeforeSave(bill, answer)
  }
  // Whoever gets no question must hear why nothing is saved.
  showErrorToast(message || (question ? '' : translateKey('common.save_failed')))
  return false
}

async function buildCheck({ id, head, blocks, session }: Bill): Promise<JsonMap> {
  const fields = await loadCached('customer/check-field', () =>
    session.loadDataList('customer/check-field'),
  )
  const columnsOf = (row: RecordRowModel, place: string) =>
    (fields ?? [])
      .filter(isJsonMap)
      .filter(({ kind }) => kind === place)
      .map(({ id: fieldId, field_name }) => ({
        id: fieldId,
        field_name,
        value: row.findFormField(textOf(field_name))?.value ?? null,
      }))
  const toCheck = (row: RecordRowModel, place: string) => ({
    edit_mode: row.isNew ? 1 : row.isModified ? 2 : 0,
    columns: columnsOf(row, place),
  })
  const contacts = blocks.find(({ name }) => name === 'contact')?.table.rows.values() ?? []
  const customTables = blocks.filter(({ origin }) => origin === 'customTable')
  return {
    bill_id: id > 0 ? id : -1,
    op_code: textOf(head?.data.opcode),
    cust: head ? toCheck(head, places.customer) : {},
    contact: [...contacts].map((row) => toCheck(row, places.contacts)),
    customize_table: customTables.map(({ name, entry, table }) => ({
      customize_table: name,
      data: [...table.rows.values()].map((row) => ({
        ...toCheck(row, places.customTables),
        show_mode: entry.show_mode,
      })),
    })),
  }
}
