import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showRefusalOrThrow } from '@/ui/overlay'
import { formTypes, type FormLayoutRequest } from '../layouts/form-layout'
import { composeFormId, formLayoutService } from '../layouts/layout-service'
import { loadCached } from '@/core/session/load-cached'
import {
  formDefinitions,
  type FormDefinitionRequest,
  type TableFormsRequest,
} from './form-definitions'

/** Customised forms that the server itself brings, with the numbers that their form ids begin with. */
const builtInForms: Record<string, number> = {
  cust_spec: 101,
  declare_sum: 102,
  bank_info: 103,
  product_parts: 104,
}

const CUSTOM_FIELDS_PATH = 'customize/field-list'

/** The forms of a module: which there are, how they look, and which fields they have. A module may ask for others. */
export class ModuleForms {
  /** As the server sends it: the ids of the module's forms, and what belongs to them under "sub". */
  structure: JsonMap | undefined

  constructor(
    readonly moduleId: number,
    /** The module's part of the server's paths, such as "sale". */
    readonly moduleName: string,
  ) {}

  getStructurePath() {
    return `${this.moduleName}/structure`
  }

  getFieldListPath() {
    return `${this.moduleName}/field-list`
  }

  /** Tells the fields of a single table. */
  get fieldDefinitionPath() {
    return `${this.moduleName}/field`
  }

  /** Everything that a page of the module needs before it opens. */
  async load() {
    await this.loadFormStructure()
    await Promise.all([this.syncModuleFormLayouts(), this.preloadModuleFormDefinitions()])
  }

  async loadFormStructure() {
    this.structure ??= await this.fetchStructure()
    // Pages that know no form would stay empty until the next sign-in.
    if (!this.structure) throw new Error(translateKey('common.data_load_error'))
  }

  async syncModuleFormLayouts() {
    await formLayoutService().syncFormLayoutChanges(this.collectFormLayoutRequests())
  }

  async preloadModuleFormDefinitions() {
    await Promise.all([
      formDefinitions().preloadFormDefinitions(
        this.collectFieldRequests(),
        this.getFieldListPath(),
      ),
      // Only what the company has added lacks its fields then.
      formDefinitions()
        .preloadFormDefinitions(this.collectCustomRequests(), CUSTOM_FIELDS_PATH)
        .catch(showRefusalOrThrow),
    ])
  }

  /** Makes sure that the forms of a table are here that the structure does not tell of. */
  loadTableForms(table: Omit<TableFormsRequest, 'path'>) {
    return formDefinitions().loadTableForms({ path: this.fieldDefinitionPath, ...table })
  }

  collectFormLayoutRequests() {
    return collectFormLayoutRequests(this.structure)
  }

  /** What the server calls the form of the module's records. */
  protected get mainForm() {
    return textOf(this.structure?.name)
  }

  protected collectFieldRequests(): FormDefinitionRequest[] {
    const { form_id, form_id_edit, sub } = this.structure ?? {}
    return [...toRequests(this.mainForm, [form_id, form_id_edit]), ...collectFixFormRequests(sub)]
  }

  protected collectCustomRequests(): FormDefinitionRequest[] {
    return collectCustomFormRequests(this.structure?.sub)
  }

  protected fetchStructure(): Promise<JsonMap | undefined> {
    return this.askForStructure()
  }

  /** `style`: which one, where the server has several at the same path. */
  protected askForStructure(style?: number) {
    const path = this.getStructurePath()
    const data = style === undefined ? undefined : { style }
    return loadCached(`${path} ${style ?? ''}`, () => currentSession().loadData(path, { data }))
  }
}

/** The layouts of a form and of all that belongs to it. */
export function collectFormLayoutRequests(form: JsonMap | undefined): FormLayoutRequest[] {
  const own = [form?.form_id, form?.form_id_edit, form?.form_id_detail, form?.form_id_detail_view]
  const sub = isJsonMap(form?.sub) ? form.sub : {}
  const { customTable, customForm } = formTypes
  return [
    ...own.map((form_id) => ({ form_id: Number(form_id ?? 0), form_type_ex: formTypes.own })),
    ...listMaps(sub.fix_form).flatMap(collectFormLayoutRequests),
    ...listMaps(sub.customize_table).flatMap(({ id }) =>
      id
        ? [1, 2, 3, 4].map((n) => ({ form_id: Number(id) * 100 + n, form_type_ex: customTable }))
        : [],
    ),
    ...listMaps(sub.customize_form)
      .flatMap(customFormIds)
      .map(({ own: form_id }) => ({ form_id, form_type_ex: customForm })),
  ].filter(({ form_id }) => form_id > 0)
}

/** The fields of the fixed forms below a form. */
function collectFixFormRequests(sub: unknown): FormDefinitionRequest[] {
  const forms = isJsonMap(sub) ? listMaps(sub.fix_form) : []
  return forms.flatMap((form) => {
    const name = textOf(form.name)
    const ids = [form.form_id, form.form_id_edit]
    if (name === 'spec') ids.push(form.form_id_detail, form.form_id_detail_view)
    return [...toRequests(name, ids), ...collectFixFormRequests(form.sub)]
  })
}

/** The fields of the customised forms below a form. */
function collectCustomFormRequests(sub: unknown): FormDefinitionRequest[] {
  if (!isJsonMap(sub)) return []
  return [
    ...listMaps(sub.fix_form).flatMap((form) => collectCustomFormRequests(form.sub)),
    ...listMaps(sub.customize_form)
      .filter(({ customize_form }) => customize_form !== 'customize_form')
      .flatMap(({ id, customize_form }) => toRequests(textOf(customize_form), [id, id])),
  ]
}

/** The place of an id tells its style. */
function toRequests(name: string, formIds: unknown[]): FormDefinitionRequest[] {
  return formIds.map((id, style) => ({ form_id: Number(id ?? 0), name, style }))
}

/**
 * Of lists, of editors, of details to edit and to view. What the server itself brings has one form for everybody, and the
 * user's `own` layout has another number.
 */
export function customFormIds({ id, customize_form: kind }: JsonMap) {
  if (!id || kind === 'customize_form') return []
  const base = builtInForms[textOf(kind)]
  if (!base) return [{ own: Number(id), everybodys: Number(id) }]
  return [1, 2, 3, 5].map((n) => {
    const everybodys = base * 100 + n
    return { own: composeFormId(everybodys, Number(id)), everybodys }
  })
}
