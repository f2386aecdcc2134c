// What the forms that a company has added show of other modules.
import { mayUseField } from '../bills/rights.ts'
import { call, existing, type Area } from '../calls.ts'
import { toDefinition } from '../data/forms/form.ts'
import { links } from '../data/links.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { findModule, visibleRows } from './bills.ts'

export default (store: Store): Area => ({
  'customize/link-fields': call({ id: 'integer', module_id: 'integer' }, ({ body, account }) => {
    const { link, module } = findLink(body.id)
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
      const found = visibleRows(store.recordsOf(module), account.user).filter(
        (row) => given?.value && `${row[link.column]}` === given.value,
      )
      const told = found.map((row) =>
        Object.fromEntries(link.fields.map((name) => [name, row[name]])),
      )
      return pageRows(told.toReversed(), body)
    },
  ),

  'common/sum-condition': call({ module_id: 'integer' }, () => ({
    scheme: [
      { scheme_name: '按海关编码', fields: 'cdhsno', is_default: true },
      { scheme_name: '按编码和品名', fields: 'cdhsno,cdhsname', is_default: false },
    ],
    fields: [
      { to_field_name: 'cdhsno', from_field_name: 'cdhsno', is_sum: false, is_update: false },
      { to_field_name: 'cdhsname', from_field_name: 'cdhsname', is_sum: false, is_update: true },
      { to_field_name: 'goodsnum', from_field_name: 'goodsNum', is_sum: true, is_update: false },
      { to_field_name: 'piecenum', from_field_name: 'piecenum', is_sum: true, is_update: false },
      { to_field_name: 'ftotalprice', from_field_name: 'amount', is_sum: true, is_update: false },
    ],
  })),
})

function findLink(id: number) {
  const link = existing(
    links.find((other) => other.id === id),
    `关联 ${id}`,
    `link ${id}`,
  )
  return { link, module: findModule(link.moduleId) }
}
