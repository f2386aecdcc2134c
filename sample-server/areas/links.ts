// What the forms that a company has added show of other modules.
import { mayUseField } from '../bills/rights.ts'
import { call, existing, type Area } from '../calls.ts'
import { toDefinition } from '../data/forms/form.ts'
import { links } from '../data/links.ts'
import { sameColumn } from '../data/modules/same-fields.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { findModule, visibleRows } from './bills.ts'

/**
 * Both link calls take their module from the link that findLink gives: customize/link-fields
 * describes the columns to show, and customize/link-load delivers the rows under the same names.
 */
export default (store: Store): Area => ({
  'customize/link-fields': call({ id: 'integer', module_id: 'integer' }, ({ body, account }) => {
    const { link, module } = findLink(body.id)
    // Only the first form of the main group is searched, and without one the answer is empty. The
    // result keeps the order of link.fields. Those names must be in lower case, since only the
    // name of the form's field is lowered before the two are compared.
    const fields = module.main.forms[0]?.fields ?? []
    return link.fields
      .flatMap((name) => fields.find((field) => field.name.toLowerCase() === name) ?? [])
      .filter((field) => mayUseField(account.user, field))
      .map(toDefinition)
  }),

  'customize/link-load': call(
    {
      id: 'integer',
      manage_id: 'integer',
      module_id: 'integer',
      bill_id: 'integer',
      cust_id: 'integer',
      arguments: [{ name: 'text', value: 'text?', unicode: 'flag' }],
      ...pageFields,
    },
    ({ body, account }) => {
      const { link, module } = findLink(body.id)
      const given = body.arguments.find(({ name }) => name === link.argument)
      // Without a value for the link's argument no row matches, rather than all of them. The cell
      // is turned into text first, so the number 12 in a row meets the value '12' of the request.
      const found = visibleRows(store.recordsOf(module), account.user).filter(
        (row) => given?.value && `${row[link.column]}` === given.value,
      )
      const told = found.map((row) =>
        Object.fromEntries(link.fields.map((name) => [name, row[name]])),
      )
      // Turned round before the page is cut, so that the first page holds the rows that stand last
      // in the store.
      return pageRows(told.toReversed(), body)
    },
  ),

  'common/sum-condition': call({ module_id: 'integer' }, ({ body }) => {
    const { sub } = findModule(body.module_id).main
    const forms = sub.find(({ name }) => name === 'product')?.forms ?? []
    const known = new Set(forms.flatMap(({ fields }) => fields.map(({ name }) => name)))
    // Falls back on the column's own name when sameColumn finds no match among the product forms.
    // That also covers a module without a product group, for which the set of known names is
    // empty.
    const nameOf = (column: string) => sameColumn(column, (name) => known.has(name)) ?? column
    const [code, called] = [nameOf('cdhsno'), nameOf('cdhsname')]
    return {
      scheme: [
        { scheme_name: '按海关编码', fields: code, is_default: true },
        { scheme_name: '按编码和品名', fields: `${code},${called}`, is_default: false },
      ],
      fields: [
        { to_field_name: code, from_field_name: code, is_sum: false, is_update: true },
        { to_field_name: called, from_field_name: called, is_sum: false, is_update: true },
        // Cartons and pieces can't be added up.
        { to_field_name: 'goodsnum', from_field_name: 'stdnum', is_sum: true, is_update: false },
        { to_field_name: 'piecenum', from_field_name: 'piecenum', is_sum: true, is_update: false },
        { to_field_name: 'ftotalprice', from_field_name: 'amount', is_sum: true, is_update: false },
      ],
    }
  }),
})

/**
 * The link has to be found before its module can be, because the module's number is read from the
 * link.
 */
function findLink(id: number) {
  const link = existing(
    links.find((other) => other.id === id),
    `关联 ${id}`,
    `link ${id}`,
  )
  return { link, module: findModule(link.moduleId) }
}
