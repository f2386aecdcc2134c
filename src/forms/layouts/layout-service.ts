import { isJsonMap, textOf } from '@/core/json'
import { once } from '@/core/once'
import { currentSession, perSession, type UserSession } from '@/core/session'
import { showRefusalOrThrow } from '@/ui/overlay'
import { FormLayout, parseFormSetFields, type FormLayoutRequest } from './form-layout'
import { LayoutScheme } from './layout-scheme'

/** The layouts that everybody has who works under no scheme of his own. */
const DEFAULT_SCHEME = -1

/** How the forms of the signed-in user look. */
class FormLayoutService {
  private readonly defaults: LayoutScheme
  private ownScheme: LayoutScheme | undefined
  /** Loads the layouts that everybody has. Where only the device could tell them, the next module asks once more. */
  readonly loadAllFormLayouts = once(async () => (await this.defaults.loadAll()) || undefined)

  constructor(private readonly session: UserSession) {
    this.defaults = new LayoutScheme({
      versionPath: 'ui/form-set-change-default',
      fieldPath: 'ui/form-set-default',
      tableName: 'FormSetDefault',
      schemeId: DEFAULT_SCHEME,
      session,
    })
  }

  /** Which scheme that is, the user's profile tells, which comes later than the layouts of everybody. */
  private get own() {
    const { session } = this
    const isDefault = session.ui_scheme_id === DEFAULT_SCHEME
    return (this.ownScheme ??= new LayoutScheme({
      versionPath: 'ui/form-set-change',
      fieldPath: 'ui/form-set',
      // Versions are kept by scheme: those of one scheme go with one table of fields.
      tableName: isDefault ? 'FormSetDefault' : 'FormSet',
      schemeId: session.ui_scheme_id,
      session,
    }))
  }

  /** Makes sure that the layouts of the forms are here. Where the user's own are refused, those of everybody serve. */
  async syncFormLayoutChanges(forms: readonly FormLayoutRequest[]) {
    await Promise.all([
      this.loadAllFormLayouts(),
      this.own.loadForms(forms).catch(showRefusalOrThrow),
    ])
  }

  /** The user's own layout if it shows anything, else the one that everybody has, maybe under another number. */
  findFormLayout(formId: number, { formTypeEx = 0, fallbackFormId = formId } = {}) {
    const own = this.own.findLayout({ form_id: formId, form_type_ex: formTypeEx })
    if (own?.phone.length || own?.tablet.length) return own
    return this.defaults.findLayout({ form_id: fallbackFormId, form_type_ex: formTypeEx })
  }

  /** Keeps a layout that a page has fetched itself. */
  registerFormLayout(layout: FormLayout) {
    this.own.registerLayout(layout)
  }
}

export const formLayoutService = perSession((session) => new FormLayoutService(session))

interface OwnLayoutSource extends FormLayoutRequest {
  module_id: number
  /** "01" a list, "02" a view, "04" an edit form. */
  form_type: string
  /** The follow-up that the form belongs to. */
  track_id: number
  custom_id: number
}

/** The layout of a form of a follow-up, which is kept apart from those of the modules. */
export async function fetchTrackingLayout({ form_id, form_type, ...source }: OwnLayoutSource) {
  const types: Record<string, number> = { '01': 1, '02': 2 }
  const data = { ...source, form_type: types[form_type] ?? 4 }
  const items = await currentSession().loadDataList('ui/setting', { data })
  return readLayout(form_id, source.form_type_ex, items)
}

/** The number of a form that belongs to another: both written one behind the other. */
export function composeFormId(formId: number | undefined, suffix: number | undefined) {
  return Number.parseInt(`${formId ?? 0}${suffix ?? 0}`, 10) || 0
}

function readLayout(formId: number, formTypeEx: number, items: unknown[]) {
  const layout = new FormLayout(formId, formTypeEx)
  for (const item of items.filter(isJsonMap)) {
    // The server also sends what its desktop edition shows on a second screen.
    if (textOf(item.screen) !== '0') continue
    const fields = parseFormSetFields(item.data)
    if (textOf(item.device_id) === '0') layout.phone = fields
    else if (textOf(item.device_id) === '1') layout.tablet = fields
  }
  return layout
}
