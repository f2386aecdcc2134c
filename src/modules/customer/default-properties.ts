/*
 * Provides a card whose fields depend on the customer's type. On loading, one row is built under
 * the bill's id and is rebuilt in place when the type in the head changes; saving finds it by the
 * same id. Showing and saving both ask customerTypeOf, so they agree on the type. The dictionary
 * of types has to be loaded first, because propertiesOf looks only into the cache.
 */
import { isJsonMap, listMaps, textOf } from '@/core/json'
import { toCustomField } from '@/bills/edit/save/saved-value'
import type { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BlockKind } from '@/bills/model/block-kind'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { showRefusalOrThrow } from '@/ui/overlay'

const TYPE_FIELD = 'grouptype'

/** What a customer has besides the fields of all customers. His type tells which properties these are. */
export const defaultProperties: BlockKind = {
  type: 'card',
  isImplied: true,
  caption: 'customer.default_properties',
  takeFromRecord,
  buildPayload(block) {
    const { name, bill, table } = block
    const row = table.rows.get(bill.id)
    // An empty object adds no key, so the server is sent nothing about properties that need no
    // saving.
    if (!row || !block.isToSave(row)) return {}
    const fields = row.fields.filter(({ definition }) => definition.is_custom).map(toCustomField)
    return { [name]: { kind: Number(customerTypeOf(bill)), fields } }
  },
}

async function takeFromRecord({ bill, table }: BillBlock) {
  const { head, id, session, model } = bill
  // A refusal is shown and the customer opens all the same, then with the properties of kind '0'.
  await dictionaryCache(session)
    .loadDictionary('DictCustType', { withRows: true })
    .catch(showRefusalOrThrow)

  const row = new RecordRowModel(id, 0)
  const { module_id: moduleId } = model.module
  const stored = head?.data.____preset_attribute_data
  const data = isJsonMap(stored) ? stored : {}
  row.rebuildFormFields({ definitions: propertiesOf(bill), data, moduleId })
  table.rows.set(id, row)
  head?.onFieldChange(({ field }) => {
    if (field.definition.dataKey !== TYPE_FIELD) return
    // What the user has put in stays, and is there again if he returns to the former type.
    const { isUnsaved, received } = row
    // Copied before the rebuild, which works on the same row. The former entries are written back
    // afterwards, so that a change of type does not pass for a fresh load.
    const changed = [...row.loadedValues]
    row.rebuildFormFields({ definitions: propertiesOf(bill), data: row.data, moduleId })
    Object.assign(row, { isUnsaved, received })
    for (const [name, before] of changed) row.loadedValues.set(name, before)
    void row.loadRowDictionaries()
    if (row.isNew) head.saveAfter(row.applyDefaultValues())
  })
}

function propertiesOf(bill: Bill) {
  const { session, forms } = bill
  const type = customerTypeOf(bill)
  const types = dictionaryCache(session).getCachedDictionary('DictCustType')
  // Several types can share a kind; one without a kind, or not in the dictionary, counts as '0'.
  const kind = textOf(types?.items.find(({ key }) => key === type)?.extra?.typekind) || '0'
  const groups = formDefinitions(session).findFormDefinition(forms.ids.edit)?.extra_data
  return listMaps(groups)
    .filter((group) => textOf(group.kind) === kind)
    .flatMap(({ fields }) => parseFieldDefinitions(fields))
}

/** A new customer begins with the type that the form gives him. */
function customerTypeOf({ head }: Bill) {
  const field = head?.findFormField(TYPE_FIELD)
  // Once the field of a new customer has been assigned, an empty type means '0' and no longer the
  // form's default.
  const isUntouched = head?.isNew && !field?.assigned
  return textOf(head?.data[TYPE_FIELD]) || (isUntouched && field?.definition.default_value) || '0'
}
