import { toRaw } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { onceFor } from '@/core/once'
import { currentSession, type UserSession } from '@/core/session'
import { localeCode, localizeServerText, translateKey } from '@/core/translations'
import { readSystemOption } from '@/dict/system-options'
import { ModuleForms } from '@/forms/structures/module-forms'
import { showRefusalOrThrow } from '@/ui/overlay'
import { toApprovalRules, type ApprovalStatusRule } from './approval-rules'
import { loadListBoxes, type ListBox } from './list-boxes'
import { loadCustomTasks, type CustomTask } from './custom-task'
import type { BillModule } from './module'
import { TableForms } from './table-forms'

/** Whether returning to a draft needs a right, and whether deleting has rights of its own. */
const RETURN_RIGHT_OPTION = 402
const DELETE_RIGHTS_OPTION = 631

/** Who approves the records of a module. */
type Approver = 'nobody' | 'holders' | 'service'
const approvers: Record<number, Approver> = { 1: 'holders', 2: 'service' }

/** What the server says of a module to the signed-in user: its forms, boxes, rights and operations. */
export class ModuleModel {
  readonly forms: ModuleForms
  approver: Approver = 'service'
  approvalRules: readonly ApprovalStatusRule[] = []
  boxes: readonly ListBox[] = []
  customTasks: readonly CustomTask[] = []
  /** Pages do without boxes, tasks and fields that the server has not told; the next one asks again. */
  isWhole = true
  /** To delete a record, and to delete for good what lies in the trash. */
  delete_right: number
  garbage_right: number

  constructor(
    readonly module: BillModule,
    private readonly session: UserSession,
  ) {
    this.forms = module.createForms?.() ?? new ModuleForms(module.module_id, module.module_name)
    this.delete_right = this.garbage_right = module.rights.edit
  }

  get title() {
    return translateKey(this.module.title)
  }

  /** What the module calls one of its records. */
  get caption() {
    const { caption, caption_detail } = this.structure
    return localizeServerText(textOf(caption_detail) || textOf(caption)) || this.title
  }

  /** The form of the module's records: the ids of its forms and, under "sub", its parts. */
  get structure(): JsonMap {
    return this.forms.structure ?? {}
  }

  /** By what the approval service knows the records; 0 where it has nothing to do with them. */
  get audit_type() {
    return this.approver === 'service' ? this.module.audit_type : 0
  }

  async load() {
    const { module } = this
    const { rights, module_id } = module
    const [deleteRights] = await Promise.all([
      this.isSet(DELETE_RIGHTS_OPTION),
      this.loadApprovalRules(),
    ])
    if (deleteRights || rights.isDeletionApart) {
      this.delete_right = rights.delete ?? rights.edit
      this.garbage_right = rights.garbage ?? rights.edit
    }
    const [boxes, tasks] = await Promise.all([
      (module.loadBoxes ?? loadListBoxes)(this.session, module_id).catch(showRefusalOrThrow),
      module.tasks ? loadCustomTasks(this.session, module.module_name).catch(debugLog) : [],
      this.forms.load(),
      module.prepare?.(this.session),
    ])
    this.isWhole = !!boxes && !!tasks && this.listForm.definitions.length > 0
    this.boxes = boxes ?? []
    this.customTasks = tasks ?? []
    return this
  }

  /** Whether the company keeps some rights apart. */
  private async isSet(option: number) {
    const value = await readSystemOption(option)
    return this.module.rights.countsOnlyOne ? value === 1 : value !== 0
  }

  private async loadApprovalRules() {
    const { module } = this
    const { approvalOption, rights } = module
    const returnRight = await this.isSet(RETURN_RIGHT_OPTION)
    if (approvalOption) {
      this.approver = approvers[await readSystemOption(approvalOption)] ?? 'nobody'
    }
    if (this.approver === 'nobody') return
    // Where the company could choose its service, that alone knows who may do what.
    const isFree = !!approvalOption && this.approver === 'service'
    const returnDraftRight = returnRight || approvalOption ? (rights.return_draft ?? 0) : 0
    const rules = toApprovalRules(module, ([kind, right = 0]) => {
      if (isFree) return 0
      return kind === 'aotReturnDraft' ? returnDraftRight : right
    })
    // Nor does anybody take back what it has passed.
    this.approvalRules = isFree
      ? rules.filter(({ operator_type }) => operator_type !== 'aotNoPass')
      : rules
  }

  /** What lists show of a record. */
  get listForm() {
    return this.recordForms.list
  }

  /** What its page shows of it. */
  get viewForm() {
    return this.recordForms.view
  }

  private get recordForms() {
    return new TableForms(this.structure, this.session)
  }
}

/** Several definitions can share one module of the server, each with rules and parts of its own. */
type ModuleModels = WeakMap<BillModule, Promise<ModuleModel>>

/** All pages of a module share its model. One that failed to load, or lacks something, is loaded anew for the next page. */
export function getOrCreateModuleModel(module: BillModule, session = currentSession()) {
  // Boxes and work lists bear the names of the language in which they were asked for.
  const key = `ModuleModels|${localeCode()}`
  const models = session.cache.getCachedValue<ModuleModels>(key) ?? new WeakMap()
  session.cache.putCachedValue(key, models)
  const definition = toRaw(module)
  return onceFor(models, definition, async () => {
    const model = await new ModuleModel(module, session).load()
    if (!model.isWhole) models.delete(definition)
    return model
  })
}
