/*
 * Answers the calls about follow-ups: which kinds there are, how their lists and forms look, which
 * records a user sees, and what happens when one is finished or saved. A call usually turns the
 * number of a kind into the kind first, then searches among the records that the store shows to
 * this user. Finishing and saving change the rows they find in place. The calls share nothing but
 * the store handed to the factory and keep no state of their own.
 */
import { areaTest, conditionsFields } from '../bills/search.ts'
import {
  call,
  existing,
  freeCall,
  checkFields,
  isMap,
  malformedField,
  Refusal,
  type Area,
} from '../calls.ts'
import { followUpForms, followUpKinds, type FollowUpKind } from '../data/follow-ups.ts'
import { toDefinition } from '../data/forms/form.ts'
import { product } from '../data/modules/product.ts'
import type { Row } from '../data/modules/module.ts'
import { sale } from '../data/modules/sale.ts'
import type { User } from '../data/users.ts'
import { pageFields, pageRows, queryRows, quickSearch, quickSearchFields } from '../lists.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { checkKeys, modes, readPairs } from '../bills/edit-fields.ts'
import { followUpQuickFields } from '../data/area-search.ts'

const recordFields = { track_id: 'integer', bill_id: 'integer' } as const
const rights = ['new', 'edit', 'delete', 'finish', 'audit_edit', 'audit_no_pass', 'return_back']
const otherRights = ['browser', 'copy', 'table', 'print', 'set', 'un_audit_edit']

const savedKeys = 'edit_mode id fields log_Info sub_data customize_table customize_form'.split(' ')

export default (store: Store): Area => {
  const records = store.followUps

  // Looks only among what the user may see, so a record that is hidden from him and one that
  // doesn't exist give the same undefined.
  const findRecord = (user: User, kind: FollowUpKind, id: number) =>
    records.visibleTo(user, kind).find(({ propertyid }) => propertyid === id)

  const kindOf = (id: number) => existing(findKind(id), `跟单 ${id}`, `kind of follow-up ${id}`)

  function change(row: Row, { fields, log_Info }: Record<string, unknown>) {
    // Both refusals stand before the assignment, so a refused change leaves the row as it was. The
    // row is changed in place and handed back.
    if (typeof log_Info !== 'string') throw malformedField('log_Info', { zh: '文本', en: 'a text' })
    const values = readPairs(fields, 'fields')
    if ('propertyid' in values) {
      throw new Refusal(400, { zh: '主键由服务器给出', en: 'Only the server gives keys' })
    }
    return Object.assign(row, values)
  }

  return {
    'tracking/configs': call({ module_id: 'integer' }, () =>
      followUpKinds.map(({ id, name }) => ({ track_id: id, track_name: name })),
    ),

    'tracking/config': call({ module_id: 'integer', track_id: 'integer' }, ({ body }) => {
      const kind = kindOf(body.track_id)
      // The steps are told as a kind within the kind: what they state themselves wins over what
      // the kind has, and pictures and approval are off whatever either says. Without steps this
      // stays empty and sub_track becomes an empty list.
      const sub = kind.steps && {
        ...toConfig({ ...kind, ...kind.steps, hasPictures: false, isApproved: false }),
        main_track_id: kind.id,
        edit_visible: '1',
        detail_visible: '1',
        // Named for each, but kept for the records themselves alone.
        customize_form: [{ id: 3901, customize_form: 'attachment', caption: '附件' }],
      }
      return {
        ...toConfig(kind),
        main_track_id: 0,
        sub_track: sub ? [sub] : [],
        customize_form: [],
        customize_table: [],
      }
    }),

    'tracking/fields': call({ track_id: 'integer' }, ({ body }) =>
      existing(
        followUpForms.find(({ id }) => id === body.track_id),
        '跟单',
        'kind of follow-up',
      ).fields.map(toDefinition),
    ),

    'tracking/boxes': call({ track_id: 'integer' }, ({ body }) =>
      kindOf(body.track_id).boxes.map(({ id, name }) => ({
        box_id: id,
        box_type: 9,
        box_name: name,
        approve_status_value: '',
        exec_status_value: '',
        parent_id: -1,
        has_child: false,
        box_value: 0,
      })),
    ),

    'tracking/query': freeCall(({ body, account: { user } }) => {
      // Two sorts of request share this path with different fields, so each branch checks the body
      // itself: one with conditions searches the whole kind, any other has to name a box.
      if ('fields' in body) {
        checkFields(body, {
          id: 'integer',
          module_id: 'integer',
          track_id: 'integer',
          query_kind: 'integer',
          scheme_id: 'integer',
          ...conditionsFields,
          ...pageFields,
        })
        const found = records.visibleTo(user, kindOf(body.track_id))
        return pageRows(found.filter(areaTest(body.track_id, body.fields)), body)
      }
      checkFields(body, {
        track_id: 'integer',
        box_id: 'integer',
        date_field: 'text?',
        date_range: 'texts',
        ...pageFields,
        device: 'integer',
      })
      const kind = kindOf(body.track_id)
      // The box is looked for among those of this kind, so a number that only another kind's box
      // has is refused.
      const box = existing(
        kind.boxes.find(({ id }) => id === body.box_id),
        `箱子 ${body.box_id}`,
        `box ${body.box_id}`,
      )
      return queryRows(records.visibleTo(user, kind).filter(box.holds), body)
    }),

    'tracking/quick-query': call(quickSearchFields, ({ body, account: { user } }) => {
      const kind = kindOf(body.query_kind)
      const found = quickSearch(records.visibleTo(user, kind), body, followUpQuickFields(kind))
      return pageRows(found, body, 0)
    }),

    'tracking/data': call(
      recordFields,
      ({ body, account: { user } }) =>
        findRecord(user, kindOf(body.track_id), body.bill_id) ?? null,
    ),

    'tracking/sub-data': call(
      { ...recordFields, sub_track_id: 'integer' },
      ({ body, account: { user } }) => {
        const kind = kindOf(body.track_id)
        const row = findRecord(user, kind, body.bill_id)
        // Without steps the left side is undefined and equals no number, so a kind that has none
        // answers with an empty list, as does a record that the user doesn't see.
        return row && kind.steps?.id === body.sub_track_id ? records.stepsOf(kind, row) : []
      },
    ),

    // The pictures of what was ordered.
    'tracking/images': call(recordFields, ({ body }) => {
      const products = store.recordsOf(product)
      const contracts = store.recordsOf(sale)
      const contract = contracts.find(body.bill_id)
      const goods = contract ? contracts.rowsOf('product', contract) : []
      // Cut to three goods before the pictures are looked up: if the second of five has none, the
      // fourth isn't tried in its place.
      return goods.slice(0, 3).flatMap(({ productid }) => {
        const row = products.find(Number(productid))
        return row ? products.rowsOf('image_info', row).slice(0, 1) : []
      })
    }),

    'tracking/finish': call(
      { track_id: 'integer', bill_id: 'integers', status: 'text' },
      ({ body, account: { user } }) => {
        const kind = kindOf(body.track_id)
        // All records are found before the first one is changed, so with 4, 5 and an unknown 6
        // neither 4 nor 5 is finished.
        const rows = body.bill_id.map((id) =>
          existing(findRecord(user, kind, id), `跟单 ${id}`, `follow-up ${id}`),
        )
        for (const row of rows) row.isfinished = body.status
        return true
      },
    ),

    'tracking/save': call(
      { track_id: 'integer', data: 'map' },
      ({ body: { track_id, data }, account: { user } }) => {
        const kind = kindOf(track_id)
        const all = records.recordsOf(kind)
        const id = Number(data.id)
        checkKeys(data, savedKeys, 'data')
        if (data.edit_mode === modes.remove) return all.delete(id)
        // The new key is one above the highest: 1, 2 and 7 give 8, and the 0 lets an empty kind
        // begin with 1. The values from the request are laid over these by change.
        const added = {
          propertyid: Math.max(0, ...all.keys()) + 1,
          opcode: user.code,
          createtime: formatDateTime(Date.now()),
          _approvestatus: '0',
          _execstatus: '0',
        }
        const row =
          data.edit_mode === modes.add
            ? added
            : existing(findRecord(user, kind, id), `跟单 ${id}`, `follow-up ${id}`)
        change(row, data)
        all.set(Number(row.propertyid), row)
        const steps = records.stepsOf(kind, row)
        for (const { data: entries } of Array.isArray(data.sub_data) ? data.sub_data : []) {
          for (const entry of Array.isArray(entries) ? entries.filter(isMap) : []) {
            // Steps are changed here, not added: an entry has to name one that the record has
            // already, and by a number, since === doesn't take '3' for 3.
            const step = steps.find(({ propertyid }) => propertyid === entry.id)
            change(existing(step, '节点', 'such step'), entry)
          }
        }
        return true
      },
    ),
  }
}

const findKind = (id: number) => followUpKinds.find((kind) => kind.id === id)

/**
 * Serves kinds and their steps alike. A kind with a source gets no finish_field.
 */
const toConfig = ({ id, name, source, hasPictures, isApproved }: FollowUpKind) => ({
  track_id: id,
  track_name: name,
  source_type: source,
  source_key: 'propertyid',
  finish_field: source ? '' : 'isfinished',
  create_time_field: 'createtime',
  opCode_field: 'opcode',
  product_image: !!hasPictures,
  is_audit: !!isApproved,
  popup_edit: '1',
  purview: Object.fromEntries([...rights, ...otherRights].map((right) => [right, true])),
})
