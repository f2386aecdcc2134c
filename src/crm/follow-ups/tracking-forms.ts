import type { JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { formTypes } from '@/forms/layouts/form-layout'
import { fetchTrackingLayout, formLayoutService } from '@/forms/layouts/layout-service'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { ModuleForms } from '@/forms/structures/module-forms'
import { showRefusalOrThrow } from '@/ui/overlay'
import { toStructure, type TrackingConfig } from './tracking-config'

/** The forms of one kind of follow-up: its fields come by themselves, and so does the layout of each form. */
export class TrackingForms extends ModuleForms {
  constructor(private readonly config: TrackingConfig) {
    super(moduleIds.followUp, 'tracking')
    this.structure = toStructure(config)
  }

  override async load() {
    const { config } = this
    await Promise.all([
      loadForms(config, moduleIds.followUp),
      // The server knows the steps by their number alone. Without them the records can still be followed.
      ...config.sub_track.map((steps) => loadForms(steps, 0).catch(showRefusalOrThrow)),
      ...config.customize_table.map((table) => loadTableLayouts(config, table)),
      this.syncModuleFormLayouts(),
      this.preloadModuleFormDefinitions(),
    ])
  }

  override collectFormLayoutRequests() {
    return super
      .collectFormLayoutRequests()
      .filter(({ form_type_ex }) => form_type_ex === formTypes.customForm)
  }

  protected override collectFieldRequests() {
    return []
  }
}

async function loadForms(config: TrackingConfig, module_id: number) {
  const { track_id } = config
  const formId = Number(toStructure(config).form_id)
  const layoutOf = (form_id: number, form_type: string) =>
    loadLayout({ form_id, form_type, form_type_ex: 0, module_id, track_id, custom_id: 0 })
  await Promise.all([
    formDefinitions(currentSession()).loadFields(formId, 'tracking/fields', { track_id }),
    layoutOf(formId, '01'),
    layoutOf(formId + 1, '04'),
  ])
}

/** They belong to the kind, and not to the table alone. */
async function loadTableLayouts({ track_id }: TrackingConfig, table: JsonMap) {
  const custom_id = Number(table.id)
  const place = { module_id: moduleIds.followUp, track_id, custom_id }
  const layoutOf = (form_id: number, form_type: string) =>
    loadLayout({ form_id, form_type, form_type_ex: formTypes.customTable, ...place })
  const formId = custom_id * 100
  await Promise.all([layoutOf(formId + 1, '01'), layoutOf(formId + 2, '02')])
}

/** A form shows its fields also without one. */
async function loadLayout(source: Parameters<typeof fetchTrackingLayout>[0]) {
  const layout = await fetchTrackingLayout(source).catch(showRefusalOrThrow)
  if (layout) formLayoutService().registerFormLayout(layout)
}
