import { textOf, type JsonMap } from '@/core/json'
import { isJsonMap } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey, localizeServerText } from '@/core/translations'
import { AutoNumberField } from '@/forms/auto-numbers/auto-number-field'
import type { FormField } from '@/forms/fields/form-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { FormulaEngine } from '@/formulas/engine'
import { FieldRuleRunner } from '@/formulas/field-rules'
import { HttpError } from '@/platform/http'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import {
  dismissLoading,
  showErrorToast,
  showInfoToast,
  showLoading,
  showSuccessToast,
  showWarningToast,
} from '@/ui/overlay'
import { Page } from '@/ui/page'
import { Bill, type BillBlock } from '../model/bill'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel } from '../model/module-model'
import type { BillEditRouteArgs } from '../model/route-args'
import { mayEditRecord } from '../rights'
import { findMistake } from './checks'
import { lockFields, prepareRecord } from './edited-record'
import { carryChanges } from './carry-changes'
import { operationLogSettings } from './save/change-log'
import { buildSaveBody } from './save/save-body'
