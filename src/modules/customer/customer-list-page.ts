/*
 * Shows customers in one of several kinds of list and lets the user switch between them. `load`
 * first reads the system options that, together with the user's rights, decide which kinds are
 * offered, and then loads the list itself. The chosen `kind` is the state on which the rest hangs:
 * the title, the query for the server, the place given to the rows and the local test in `belongs`
 * are derived from it.
 */
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { BillListPage } from '@/bills/list/bill-list-page'
import type { SortMenuSection } from '@/bills/list/sort-filter-menu'
import type { BillRowsOptions } from '@/bills/list/bill-rows'
import type { ModuleModel } from '@/bills/model/module-model'
import { isLive } from '@/bills/model/standing'
import { hasUserRight } from '@/bills/rights'
import { readSystemOption } from '@/dict/system-options'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import type { CustomerPlace } from './customer-actions'
import { customerMarks, type MarkKind } from './customer-marks'
import { CustomerRows } from './customer-rows'
import { importantFields } from './important-fields'

/**
 * `code` goes to the server as `list_type`. Two kinds may share one: `public` and `publicInc` both
 * send 1 and are told apart by `contain_self_public`, which `buildListQuery` derives from the
 * kind.
 */
const listKinds = {
  list: { code: 0, captions: ['customer_list'] },
  public: { code: 1, captions: ['high_seas_customers'] },
  publicInc: { code: 1, captions: ['high_seas_customers', 'include_yourself'] },
  frequent: { code: 2, captions: ['frequent_customers'] },
  follow: { code: 3, captions: ['follow_customers'] },
  shared: { code: 4, captions: ['shared_client'] },
  approval: { code: 5, captions: ['pending_customer'] },
  approved: { code: 6, captions: ['approved_customers'] },
  myShared: { code: 7, captions: ['my_shared_clients'] },
  publicClaimApproval: { code: 8, captions: ['public_pool_claim_audit'] },
  publicClaimApprovalInc: { code: 8, captions: ['public_pool_claim_audit', 'include_yourself'] },
} satisfies Record<string, { code: number; captions: [string, string?] }>

/** Which of the customers show: one's own, the public pool, those that others share ... */
type CustomerListKind = keyof typeof listKinds

/**
 * Keyed by code, so that the `Inc` kinds are covered along with their siblings; other codes give
 * undefined.
 */
const places: Readonly<Record<number, CustomerPlace>> = { 1: 'pool', 8: 'claims' }

const APPROVAL_OPTION = 10006
const PUBLIC_POOL_OPTION = 10012
const CLAIM_APPROVAL_OPTION = 10025

export class CustomerListPage extends BillListPage {
  kind: CustomerListKind = 'list'
  private offeredKinds: readonly CustomerListKind[] = []
  protected override readonly warningPath = 'customer/get-warning'

  override get title() {
    return this.isWarning ? super.title : customerListKindCaption(this.kind)
  }

  override get menuSections(): readonly SortMenuSection[] {
    const kinds = this.offeredKinds.map((kind) => ({
      caption: customerListKindCaption(kind),
      isChosen: kind === this.kind,
      choose: () => (this.kind = kind),
    }))
    return [{ title: super.title, icon: 'people', rows: kinds }, this.sort.fullSortSection]
  }

  override buildListAddMenu(): ActionMenuEntry[] {
    const check = () => pages.push('/customer/check_repeat')
    return [...super.buildListAddMenu(), menuEntry('common.check_repeat', 'person_search', check)]
  }

  protected override async load() {
    // Nothing is drawn before it is known what must not be seen.
    await Promise.all([importantFields(this.session).reload(), this.loadList()])
  }

  private async loadList() {
    const [approval, publicPool, claimApproval] = await Promise.all(
      [APPROVAL_OPTION, PUBLIC_POOL_OPTION, CLAIM_APPROVAL_OPTION].map(readSystemOption),
    )
    // The value 1 denies it to everyone, 2 leaves it to holders of the right, and any other value
    // allows it.
    const isPoolShared = publicPool !== 1 && (publicPool !== 2 || hasUserRight(10035))
    // With the value 2, `approval` is offered below even without the right, but `approved` is not.
    const mayApprove = approval === 1 && hasUserRight(10021)
    const mayApproveClaims = claimApproval === 1 && hasUserRight(10033)
    const offered: [CustomerListKind, boolean][] = [
      ['list', true],
      ['public', true],
      ['publicInc', isPoolShared],
      ['frequent', true],
      ['follow', true],
      ['shared', true],
      ['approval', mayApprove || approval === 2],
      ['approved', mayApprove],
      ['myShared', true],
      ['publicClaimApproval', mayApproveClaims],
      ['publicClaimApprovalInc', mayApproveClaims],
    ]
    this.offeredKinds = offered.flatMap(([kind, isOffered]) => (isOffered ? [kind] : []))
    // Has to come before `super.load()`, so that a query built there already carries the
    // `list_type` of this kind.
    if (this.options.boxType === 'bmUnAudit' && approval) this.kind = 'approval'
    await super.load()
  }

  protected override createRows(model: ModuleModel, options: BillRowsOptions) {
    const rows = super.createRows(model, options)
    // A function and not a value, because the kind can change after the rows have been made.
    if (rows instanceof CustomerRows) rows.place = () => places[listKinds[this.kind].code]
    return rows
  }

  /** The public pool and what others share only the server knows. */
  protected override belongs(row: JsonMap) {
    // Undefined means that it can't be told here, which is different from false: the row doesn't
    // belong.
    if (this.isWarning) return undefined
    const type = this.boxes?.current?.box_id
    switch (this.kind) {
      case 'list':
        // With box 3 chosen, a live row of group 3 belongs, one of group 5 doesn't, and one
        // without a group stays undecided. Where no box is chosen, or its id is 0, being live is
        // enough.
        return isLive(row) && (!type || holds(row.grouptype, type))
      case 'frequent':
        return this.isMarked(row, 'common')
      case 'follow':
        return this.isMarked(row, 'attention')
      case 'approval':
        return holds(row.approvestatus, 1)
      default:
        return undefined
    }
  }

  /** Not every server goes on listing whom nobody looks after any more. */
  private isMarked(row: JsonMap, kind: MarkKind) {
    return isLive(row) ? customerMarks(this.session).has(Number(row.id), kind) : undefined
  }

  protected override buildListQuery(askedAt: Date): JsonMap {
    // The server wants other names and forms here: `['ann', 'bob']` goes out as 'ann,bob',
    // anything but an array as an empty text, and `box_id` as `group_type`.
    const { op_codes, box_id, date_range, date_field, sort } = super.buildListQuery(askedAt)
    return {
      op_code: Array.isArray(op_codes) ? op_codes.join(',') : '',
      list_type: listKinds[this.kind].code,
      contain_self_public: ['publicInc', 'publicClaimApprovalInc'].includes(this.kind),
      group_type: box_id,
      sort,
      date_field,
      date_range,
    }
  }
}

/** Undefined where the list doesn't tell the value. */
const holds = (value: unknown, wanted: number) =>
  textOf(value) ? Number(value) === wanted : undefined

function customerListKindCaption(kind: CustomerListKind) {
  // `public` has one caption and shows it as it is; `publicInc` has two, which are joined as
  // 'A(B)'.
  const [caption, addition] = listKinds[kind].captions.map((key) => translateKey(`customer.${key}`))
  return addition ? `${caption}(${addition})` : `${caption}`
}
