/*
 * Makes a module for the shared bill pages out of the configuration that the server holds for one
 * kind of follow-up. `getOrCreateTrackingModule` fetches it and caches the finished module by
 * kind; `toModule` fills in the names of fields, the paths, forms, pages and blocks. What users
 * may do follows from `source`: kinds from 'app' can be begun and changed here as far as the
 * rights and the approval allow, those from 'elsewhere' can be changed until they are finished,
 * and others can't be changed.
 */
import { isTrue } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { asExclamation, localizeServerText, translateKey } from '@/core/translations'
import { defineModule, type ModuleDefinition } from '@/bills/definition'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BlockKind } from '@/bills/model/block-kind'
import { parseListBox } from '@/bills/model/list-boxes'
import type { ApprovalRow, ModuleFieldNames } from '@/bills/model/module'
import { isLive, standingOf, type Standing } from '@/bills/model/standing'
import type { EditRules } from '@/bills/model/edit-rules'
import { loadCached } from '@/core/session/load-cached'
import { TrackingEditPage } from './tracking-edit-page'
import { TrackingListPage } from './tracking-list-page'
import { TrackingSearchPage } from './tracking-search-page'
import { FollowUpRows, withStatuses } from './follow-up-rows'
import { buildTrackingPayload } from './tracking-payload'
import { TrackingForms } from './tracking-forms'
import { kindNumber, parseTrackingConfig, stepsName, type TrackingConfig } from './tracking-config'

/** A kind of follow-up. It is a module like any other, but for that the company has made it. */
export interface FollowUpModule extends ModuleDefinition {
  config: TrackingConfig
}

/** By which the approval service knows the kinds, each behind this number. */
const APPROVALS = moduleIds.followUp * 10_000

/** All pages of a kind share it. */
export const getOrCreateTrackingModule = (track_id: number) =>
  loadCached(`tracking${track_id}`, async () => {
    const data = { module_id: moduleIds.followUp, track_id }
    const answer = await currentSession().loadData('tracking/config', { data })
    if (!answer) throw new Error(translateKey('common.data_load_error'))
    return toModule(parseTrackingConfig(answer))
  })

function toModule(config: TrackingConfig): FollowUpModule {
  const { track_id, track_name, source, rights } = config
  const number = kindNumber(track_id)
  const fields: ModuleFieldNames = {
    id: config.source_key,
    approval_id: 'propertyid',
    bill_no: '',
    create_time: config.create_time_field,
    op_code: config.opcode_field,
    op_name: '',
    approve_flow: '',
    approve_status: '_approvestatus',
    exec_status: '_execstatus',
    auto_no: '',
  }
  // Two numbers are made from the kind and must not be mixed up: were `moduleIds.followUp` 3900,
  // kind 2 would have `audit_type` 3900 * 10000 + 2 = 39000002, but, without `popup_edit`,
  // `formulaKind` 39002, which is put together as text.
  return {
    ...defineModule({
      module_id: moduleIds.followUp,
      track_id,
      module_name: 'tracking',
      title: track_name,
      audit_type: config.is_audit ? APPROVALS + track_id : 0,
      query_kind: track_id,
      log_catalog_id: 0,
      paths: { get: 'tracking/data' },
      createForms: () => new TrackingForms(config),
      recordQuery: (bill_id) => ({ track_id, bill_id }),
      fields,
      rights: { edit: 0 },
      hasOwnDeletionTexts: true,
      goneText: () => asExclamation(translateKey('tracking.document_exist')),
      // The statuses are filled in first, so that a record with null in both stands as a draft.
      // The inner `mayEdit` is the function at the end, not this property.
      mayEdit: (record) =>
        source === 'elsewhere'
          ? !isTrue(record[config.finish_field])
          : isLive(record) && mayEdit(config, standingOf({ fields }, withStatuses(record))),
      add_right: source === 'app' && rights.new ? 0 : undefined,
      hasCopies: false,
      approval: config.is_audit ? approvalOf(config) : [],
      routes: {
        list: '/tracking/list',
        view: '/tracking/edit',
        edit: '/tracking/edit',
        quick_search: '/tracking/quick_search_list',
        search_result: '/tracking/search_list',
      },
      // In the order of `FollowUpRouteArgs`, since the page takes its arguments by place.
      toRouteArgs: (args) => [track_id, track_name, args],
      async loadBoxes(session) {
        const boxes = await session.loadDataList('tracking/boxes', { data: { track_id } })
        return boxes.map(parseListBox)
      },
      formulaKey: config.popup_edit
        ? `{MainTrackEdit_TrackID_${track_id}.EditTable_${track_id}}`
        : `{MainTrack_TrackID_${track_id}.Table_${track_id}}`,
      formulaKind: config.popup_edit
        ? number * 100 + 2
        : Number(`${moduleIds.followUp}${track_id}`),
      head: headOf(config),
      buildOwnSave: (bill) => ({ path: 'tracking/save', data: buildTrackingPayload(bill, config) }),
      listPage: TrackingListPage,
      editPage: TrackingEditPage,
      searchPage: TrackingSearchPage,
      rows: FollowUpRows,
      blocks: {
        images: {
          type: 'product_pictures',
          path: 'tracking/images',
          query: ofRecord(config),
          // Pictures of single specifications, which carry a `recguid`, belong here too.
          isOwn: () => true,
        },
        ...Object.fromEntries(
          config.sub_track.map((steps) => [stepsName(steps), stepsOf(config, steps)]),
        ),
      },
    }),
    // Stands outside `defineModule`: spreading reads a getter once and would freeze the text,
    // while here it is translated anew at each reading.
    get title() {
      return localizeServerText(track_name)
    },
    config,
  }
}

const ofRecord =
  ({ track_id }: TrackingConfig) =>
  ({ bill }: BillBlock) => ({ track_id, bill_id: bill.id })

/** The steps of a follow-up are there from the beginning. */
const stepsOf = (
  config: TrackingConfig,
  { track_id, product_image }: TrackingConfig,
): BlockKind => ({
  type: 'rows',
  showsGoods: product_image,
  path: 'tracking/sub-data',
  // The outer kind and that of the steps are both sent: steps 11 of kind 1 ask with `track_id` 1
  // and `sub_track_id` 11.
  query: (block) => ({ ...ofRecord(config)(block), sub_track_id: track_id }),
  formulaKey: `{ChildTrack_TrackID_${track_id}.Table_${track_id}}`,
  // With this, steps can be neither added nor deleted.
  keepsRows: () => true,
})

function headOf({ source, opcode_field }: TrackingConfig): EditRules {
  if (source !== 'app') return {}
  // Read once, when the module is built, so the values are those of whoever is signed in then. If
  // `opcode_field` is '_opcode' itself, the later entry below wins and the field is read-only.
  const { userName, personal_name } = currentSession()
  return {
    presets: {
      _opcode: { value: userName },
      _opname: { value: personal_name },
      [opcode_field]: { value: userName, readOnly: true },
    },
  }
}

function approvalOf({ rights }: TrackingConfig): ApprovalRow[] {
  const finishing: ApprovalRow[] = [['aotFinishToExec'], ['aotFinish']]
  return [
    ['aotReferAudit'],
    ['aotPass'],
    ['aotReturnDraft'],
    ...(rights.finish ? finishing : []),
    ...(rights.audit_no_pass ? [['aotNoPass'] satisfies ApprovalRow] : []),
  ]
}

/** Whether people may change what they have made, as it stands now. */
function mayEdit({ source, rights }: TrackingConfig, standing: Standing | undefined) {
  if (source !== 'app' || !rights.edit) return false
  // Every other standing, also an unknown one, gives no right; a waiting or running one needs its
  // own right on top of `rights.edit`.
  return (
    standing === 'draft' ||
    (standing === 'waiting' && rights.un_audit_edit) ||
    (standing === 'running' && rights.audit_edit)
  )
}
