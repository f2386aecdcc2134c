import { editModes } from '@/core/edit-modes'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { Bill } from '@/bills/model/bill'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorToast, showSuccessToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import { askMeanwhile, tryOperation } from '@/ui/overlay/run-operation'

/** Where the server looks for customers that the company knows already. */
const places = { customer: '0', contacts: '1', customTables: '2' }

/**
 * Lets the server compare a customer with those that it knows. It may ask the user, and then goes on from the point that
 * it names. Answers whether the customer may be saved. `allClear`: told where the server has nothing to say.
 */
export async function checkCustomerBeforeSave(
  bill: Bill,
  point: JsonMap = {},
  allClear = '',
): Promise<boolean> {
  const { is_email_suf = false, result = false, call_point = 0 } = point
  const confirm = { is_end: false, is_email_suf, result, call_point }
  const answer = await runJob(translateKey('common.loading'), async ({ signal }) => {
    const data = { ...(await buildCheck(bill)), confirm }
    return (await bill.session.loadData('customer/check', { data, signal })) ?? {}
  })
  // The user has had enough of waiting.
  if (!answer) return false
  const message = textOf(answer.pop_info)
  const isEnd = isTrue(answer.is_end)
  if (isEnd && !isTrue(answer.result)) {
    showSuccessToast(message || allClear)
    return true
  }
  const question = isEnd ? '' : textOf(answer.confirm_info)
  if (question && (await askMeanwhile(() => showConfirmDialog(question))) === 'yes') {
    return checkCustomerBeforeSave(bill, answer)
  }
  // Whoever gets no question must hear why nothing is saved.
  showErrorToast(message || (question ? '' : translateKey('common.save_failed')))
  return false
}

/** The same check on its own: the user hears what it finds, and nothing is saved. */
export function duplicateCheck(bill: Bill): ActionMenuEntry {
  const allClear = translateKey('customer.no_data_found')
  const check = () => checkCustomerBeforeSave(bill, {}, allClear)
  return menuEntry('common.check_repeat', 'person_search', () => tryOperation(check))
}

async function buildCheck(bill: Bill): Promise<JsonMap> {
  const { id, head, blocks, session } = bill
  const compared = await session.loadDataList('customer/check-field')
  const fieldsOf = (place: string) => compared.filter(({ kind }) => kind === place)
  const contactFields = fieldsOf(places.contacts)
  const customFields = fieldsOf(places.customTables)
  const contactPart = bill.findBlock('contact')
  const customTables = blocks.filter(({ origin }) => origin === 'customTable')
  // The company may hide some of them from whoever edits the customer.
  await Promise.all([contactPart, ...customTables].map((block) => block?.load()))
  const contacts = contactPart?.table.rows.values() ?? []
  return {
    bill_id: id > 0 ? id : -1,
    // In whose charge he has been so far.
    op_code: textOf(head?.findFormField('opcode')?.loadedValue),
    cust: head ? toCheck(head, fieldsOf(places.customer)) : {},
    // Rows of which nothing is compared are counted all the same.
    contact: [...contacts].map((row) => (contactFields.length ? toCheck(row, contactFields) : {})),
    customize_table: customTables.map(({ name, entry, table }) => {
      if (!customFields.length) return {}
      const data = [...table.rows].map(([rowId, row]) => {
        const fields = customFields.map((field) => ({ ...field, id: rowId }))
        return { ...toCheck(row, fields), show_mode: entry.show_mode ?? 2 }
      })
      return { customize_table: name, data }
    }),
  }
}

function toCheck(row: RecordRowModel, fields: readonly JsonMap[]) {
  const columns = fields.map(({ id, field_name }) =>
    // The key of a contact goes without its name, and need not be a field of the form.
    field_name === 'linkid'
      ? { id, value: row.data.linkid ?? -1 }
      : { id, field_name, value: row.findFormField(textOf(field_name))?.value ?? null },
  )
  const { added, changed, asBefore } = editModes
  return { edit_mode: row.isNew ? added : row.isModified ? changed : asBefore, columns }
}
