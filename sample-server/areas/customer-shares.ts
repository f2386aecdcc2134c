// With whom a customer is shared. One request brings all changes: it is carried out as a whole, or not at all.
import type { ShareMember } from '../bills/customer-shares.ts'
import { modes } from '../bills/edit-fields.ts'
import { findUser, hasRight, refuse, seenOwners } from '../bills/rights.ts'
import { call, existing, malformedField, type Area } from '../calls.ts'
import { customer } from '../data/modules/customer.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'

/**
 * Sharing asks for this right besides the view of the owner: requireOwner tests both, and both
 * calls of this area go through it first.
 */
const shareRight = 10006

/**
 * Fields common to a member and its module rows. The custid sent in them is not what gets stored:
 * a member takes bill_id, so an entry can't end up under another customer.
 */
const whose = {
  edit_mode: 'integer',
  custid: 'integer',
  id: 'integer',
  membertype: 'integer',
  usergroupid: 'integer?',
} as const

export default (store: Store): Area => {
  const shares = store.customerShares

  /** Only whoever looks after him shares him. */
  const requireOwner = (user: User, id: number) => {
    const row = existing(store.recordsOf(customer).find(id), `客户 ${id}`, `customer ${id}`)
    if (!hasRight(user, shareRight) || !seenOwners(user, customer)(row.opcode)) refuse()
  }

  /** Puts in, changes or takes out what an entry names. */
  function change<Kept extends { id: number }>(
    kept: Kept[],
    mode: number,
    sentId: number,
    make: (id: number, known?: Kept) => Kept,
  ) {
    // An add ignores the sent id and takes a new one, so it can't overwrite a stored entry. The
    // list handed in is altered in place.
    if (mode === modes.add) return void kept.push(make(shares.newId()))
    const place = kept.findIndex(({ id }) => id === sentId)
    // With no match findIndex gives -1, and kept[-1] is undefined: both checks below rest on that.
    const known = kept[place]
    // What was never stored can't be removed, and does no harm.
    if (!known && mode === modes.remove) return
    if (!known) throw malformedField('id', { zh: '已有的共享', en: 'an existing share' })
    // Whatever mode is neither add nor remove replaces the entry at its old place, so the order
    // stays.
    if (mode === modes.remove) kept.splice(place, 1)
    else kept[place] = make(sentId, known)
  }

  return {
    'customer/share-data': call({ bill_id: 'integer' }, ({ body, account: { user } }) => {
      requireOwner(user, body.bill_id)
      const members = shares.membersOf(body.bill_id)
      return {
        main: members.map(({ modules: _modules, ...member }) => member),
        detail: members.flatMap(({ modules, custid, membertype, usergroupid, opcode }) =>
          modules.map((module) => ({ ...module, custid, membertype, usergroupid, opcode })),
        ),
      }
    }),

    'customer/share': call(
      {
        bill_id: 'integer',
        is_share: 'text',
        data: [
          {
            edit_mode: 'integer',
            fields: { ...whose, opcode: 'text?', moduleisnotall: 'text', editctinfo: 'text' },
            detail: [
              {
                edit_mode: 'integer',
                fields: { ...whose, moduleid: 'integer', modulename: 'text?' },
              },
            ],
          },
        ],
        log_info: 'text?',
      },
      ({ body, account: { user } }) => {
        requireOwner(user, body.bill_id)
        // All entries work on a deep copy. If the first removes member 5 and the second names an
        // unknown id 9, the throw leaves member 5 stored.
        const members = structuredClone([...shares.membersOf(body.bill_id)])
        for (const { edit_mode, fields, detail } of body.data) {
          const { usergroupid = null, opcode } = fields
          change<ShareMember>(members, edit_mode, fields.id, (id, known) => {
            // The rows go through the same change as their member. When a member is removed this
            // function never runs, so the detail sent with it is ignored.
            const modules = [...(known?.modules ?? [])]
            for (const { edit_mode: mode, fields: module } of detail) {
              const { moduleid, modulename } = module
              change(modules, mode, module.id, (moduleRow) => ({
                id: moduleRow,
                moduleid,
                modulename: modulename ?? '',
              }))
            }
            // Apart from its modules, a changed member is built anew from the request: a
            // usergroupid or opcode left out becomes null and does not keep its former value.
            return {
              id,
              custid: body.bill_id,
              membertype: fields.membertype,
              usergroupid,
              opcode: opcode ? findUser(opcode).code : null,
              moduleisnotall: fields.moduleisnotall,
              editctinfo: fields.editctinfo,
              modules,
            }
          })
        }
        // The only write, reached once every entry has succeeded.
        shares.replace(body.bill_id, members)
        return {}
      },
    ),
  }
}
