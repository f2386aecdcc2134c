/*
 * Tells the app which forms there are, where their fields stand on a phone or a tablet, and what
 * each field and table is. Forms come from the store and are picked by scheme, by module or by
 * name and style; the layout calls then place the fields, while the field calls leave out those
 * that the user may not use. Besides the fixed paths, the factory runs once through the modules
 * and adds paths for the structure and the fields of each. Stored forms are only read here and
 * turned into the shape that is sent.
 */
import { mayUseField } from '../bills/rights.ts'
import { call, existing, type Area } from '../calls.ts'
import { pathOf, toDefinition, type Field, type FormGroup } from '../data/forms/form.ts'
import { groupsOf, modules, type StoredForm } from '../data/forms/index.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'

const EVERYBODY = -1
const PHONE = 0
const TABLET = 1

const formIds = [{ form_id: 'integer', form_type_ex: 'integer' }] as const
const layoutFields = { device_id: 'integer', form_id_list: formIds } as const
const definitionFields = {
  field_list: [{ form_id: 'integer', name: 'text', style: 'integer' }],
} as const

export default (store: Store): Area => {
  const area: Area = {
    'ui/form-set-change-default': call({ device_id: 'integer' }, () =>
      formsOf(EVERYBODY).map(toVersion),
    ),
    'ui/form-set-default': call(
      { device_id: 'integer', form_id_list: [...formIds, '?'] },
      ({ body }) =>
        select(formsOf(EVERYBODY), body.form_id_list).map((form) => toItem(form, body.device_id)),
    ),
    'ui/form-set-change': call(layoutFields, ({ body, account }) =>
      select(formsOf(account.user.schemeId), body.form_id_list).map(toVersion),
    ),
    'ui/form-set': call(layoutFields, ({ body, account }) =>
      select(formsOf(account.user.schemeId), body.form_id_list).map((form) =>
        toItem(form, body.device_id),
      ),
    ),
    // 1 and 2 are the forms to look at, 4 the one to edit.
    'ui/setting': call(
      {
        module_id: 'integer',
        form_type: 'integer',
        track_id: 'integer',
        custom_id: 'integer',
        form_type_ex: 'integer',
      },
      ({ body }) => {
        const style = body.form_type === 4 ? 1 : 0
        // A form with a trackId must match it, and the module may be its own or 0: one with track
        // 5 and module 20 is found for 5 with 20 or 0, not with 30. A form without a trackId is
        // found by its module alone.
        const form = formsOf(EVERYBODY).find(
          (other) =>
            other.style === style &&
            (other.trackId
              ? other.trackId === body.track_id && [0, other.moduleId].includes(body.module_id)
              : other.moduleId === body.module_id),
        )
        return form ? onAllDevices(form) : []
      },
    ),
    'customize/field-list': call(definitionFields, ({ body, account }) =>
      answerFieldList(
        store.forms.filter(({ kind }) => kind === 2),
        body.field_list,
        account.user,
      ),
    ),
    'customize/fields': call({ id: 'integer' }, ({ body, account }) => {
      const tables = modules.flatMap(({ main }) => groupsOf(main)).flatMap((g) => g.customTables)
      const table = tables.find(({ id }) => id === body.id)
      return table ? definitionsOf(table, account.user) : []
    }),
  }

  function formsOf(schemeId: number) {
    return store.forms.filter((form) => form.schemeId === schemeId)
  }

  for (const module of modules) {
    const { moduleId, main, answers } = module
    // Picked once while the area is built and then shared by the calls below, whereas the form-set
    // calls filter the store's forms anew each time.
    const own = store.forms.filter(
      (form) => form.moduleId === moduleId && form.schemeId === EVERYBODY,
    )
    // Only the top level is parted: what lies deeper goes along with the part above it. The !!
    // makes a missing isReported equal to false.
    const tellOf = (isReported: boolean) =>
      toStructure({ ...main, sub: main.sub.filter((part) => !!part.isReported === isReported) })
    // Only a module with reported parts takes a style: 1 tells those, any other number the rest.
    // Elsewhere the call takes no fields.
    area[pathOf(module, 'structure')] = main.sub.some(({ isReported }) => isReported)
      ? call({ style: 'integer' }, ({ body }) => tellOf(body.style === 1))
      : call({}, () => tellOf(false))
    if (answers) {
      const structure = toStructure({ ...answers, name: 'main' })
      area[pathOf(module, `structure-${answers.name}`)] = call({}, () => structure)
    }
    area[pathOf(module, 'field-list')] = call(definitionFields, ({ body, account }) =>
      answerFieldList(own, body.field_list, account.user),
    )
    area[pathOf(module, 'field')] = tellFields(own)
  }
  // Parts that are alike in all modules.
  for (const path of ['common/field', 'common/head-info-field', 'invoice/head-field']) {
    // These search the forms of all modules at once, so where several share a name and style the
    // first one in the store answers.
    area[path] = tellFields(formsOf(EVERYBODY))
  }
  return area
}

const tellFields = (forms: StoredForm[]) =>
  call({ name: 'text', style: 'integer' }, ({ body, account }) => {
    const form = existing(findForm(forms, body), `表单 ${body.name}`, `form ${body.name}`)
    return definitionsOf(form, account.user)
  })

const definitionsOf = ({ fields }: { fields: Field[] }, user: User) =>
  fields.filter((field) => mayUseField(user, field)).map(toDefinition)

const findForm = (forms: StoredForm[], { name, style }: { name: string; style: number }) =>
  forms.find((form) => form.name === name && form.style === style)

function answerFieldList(
  forms: StoredForm[],
  wanted: { name: string; style: number }[],
  user: User,
) {
  return wanted.flatMap(({ name, style }) => {
    const form = findForm(forms, { name, style })
    // An unknown form is left out of the list here, while tellFields refuses it.
    if (!form) return []
    const extra_data = form.presets?.map(({ kind, fields }) => ({
      kind,
      fields: fields.map(toDefinition),
    }))
    return { name, style, data: definitionsOf(form, user), ...(extra_data && { extra_data }) }
  })
}

function select(forms: StoredForm[], wanted?: { form_id: number }[] | null) {
  // No list means all forms, an empty list none. The result keeps the order of the store, not that
  // of the request.
  if (!wanted) return forms
  const ids = new Set(wanted.map(({ form_id }) => form_id))
  return forms.filter(({ id }) => ids.has(id))
}

function toVersion({ id, kind, moduleId, schemeId, style, version }: StoredForm) {
  return {
    scheme_id: schemeId,
    form_type: style === 1 ? '04' : '02',
    form_type_ex: kind,
    module_id: moduleId,
    form_id: id,
    edit_num: version,
  }
}

function toItem(form: StoredForm, device: number) {
  return {
    form_id: form.id,
    form_type_ex: form.kind,
    data: placeFields(form, device).map(({ field, ...place }, index) => ({
      ...toLayoutField(form, field, index),
      ...place,
      device_id: device,
    })),
  }
}

function placeFields({ fields, layout }: StoredForm, device: number) {
  // Only an explicit false hides a field; without is_visible it is shown.
  const shown = fields.filter(({ definition }) => definition.is_visible !== false)
  if (!layout) return shown.map((field) => ({ field, ...placeOf(field, shown, device) }))
  // On a tablet all columns make up one row with the number 0; any other device gets the lines of
  // the card.
  const lines = device === TABLET ? [layout.columns] : layout.card
  return lines.flatMap((names, row_id) =>
    names.flatMap((name, col_id) => {
      // Layout names must be in lower case, as only the field's name is converted. A name that
      // isn't shown leaves its place empty: in a row of a, b and c without b, c keeps col_id 2.
      const field = shown.find((other) => other.name.toLowerCase() === name)
      return field ? [{ field, row_id, col_id }] : []
    }),
  )
}

function onAllDevices(form: StoredForm) {
  return [PHONE, TABLET].map((device_id) => ({
    device_id,
    screen: 0,
    data: toItem(form, device_id).data,
  }))
}

/** One field below the other on a phone, three in a row on a tablet. Each group begins a row. */
function placeOf(field: Field, fields: Field[], device: number) {
  const columns = device === TABLET ? 3 : 1
  const group = fields.filter((other) => other.group === field.group)
  // Rows of a group count from 100 times the place of its first field, which keeps the groups
  // apart. With two fields before it, a group begins at row 200; its fourth field stands at row
  // 201, column 0 on a tablet and at row 203 on a phone.
  const firstRow = 100 * fields.findIndex((other) => other.group === field.group)
  const index = group.indexOf(field)
  return { row_id: firstRow + Math.floor(index / columns), col_id: index % columns }
}

function toLayoutField(form: StoredForm, field: Field, index: number) {
  const { required, is_readonly, sys_type = '', dict_name = '' } = field.definition
  return {
    scheme_id: form.schemeId,
    form_id: form.id,
    tag: 0,
    field_name: field.name,
    field_caption: field.caption.zh,
    field_type: sys_type,
    dict_name,
    width: 1,
    height: 1,
    row_num: 1,
    col_num: 1,
    form_type_ex: form.kind,
    is_read_only: Number(is_readonly ?? false),
    group_name: field.group,
    is_must_input: Number(required ?? false),
    is_over_view: Number(form.overview?.includes(field.name.toLowerCase()) ?? false),
    sort_id: index + 1,
  }
}

/** What a module's structure tells of a table and of those below it. */
function toStructure(group: FormGroup): object {
  // A group's own structure is spread over the fixed values and can replace them, but not sub,
  // which is set after it. Parts below are told by the same function, without those marked
  // isImplied.
  const { name, caption, forms, sub, customTables, customForms, structure } = group
  // A style for which the group has no form is told as 0.
  const idOf = (style: number) => forms.find((form) => form.style === style)?.id ?? 0
  return {
    name,
    caption: caption.zh,
    caption_detail: '',
    catalog_id: 0,
    id_field_name: '',
    form_id: idOf(0),
    form_id_edit: idOf(1),
    form_id_detail: idOf(2),
    form_id_detail_view: idOf(3),
    log_kind: 0,
    func_id: 0,
    func_id_edit: 0,
    funct_id_detail: 0,
    func_id_detail_view: 0,
    edit_visible: '1',
    detail_visible: '1',
    ...structure,
    sub: {
      fix_form: sub.filter(({ isImplied }) => !isImplied).map(toStructure),
      customize_table: customTables.map((table) => ({
        id: table.id,
        customize_table: table.name,
        caption: table.name,
        caption_detail: '',
        show_mode: table.showMode,
        is_readonly: '0',
        buttons: { add: true, delete: true, import: false, save: true, copy: true },
      })),
      customize_form: customForms.map((form) => ({
        id: form.id,
        customize_form: form.kind,
        form_desc: form.caption,
        caption: form.caption,
        caption_detail: '',
        catalog_id: form.id,
        is_readonly: '0',
        edit_visible: '1',
        detail_visible: '1',
        ...form.structure,
      })),
    },
  }
}
