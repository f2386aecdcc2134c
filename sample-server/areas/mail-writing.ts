/*
 * Supplies what is needed while a mail is written: templates, signatures, product data, and the
 * addresses of users and contacts. Templates and signatures are listed without their text, which
 * the client then fetches by number as plain HTML through textCall. Addresses come from two
 * sources, the fixed list of users and the contacts in the store, and are brought to the same form
 * so that one search serves both. Apart from a product picture that is put into the store when it
 * is first needed, these calls only read.
 */
import { call, existing, readBody, type Area, type Fields, type Handler } from '../calls.ts'
import {
  mailGroups,
  mailSignatures,
  mailTemplates,
  productTemplates,
} from '../data/mail-templates.ts'
import { productOf } from '../data/modules/goods.ts'
import type { Row } from '../data/modules/module.ts'
import { mainPictureOf, product, withProduct } from '../data/modules/product.ts'
import { productPicture } from '../data/product-pictures.ts'
import { users } from '../data/users.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'

/**
 * Cuts a user or contact down to two values, so that nothing else from the record gets into the
 * answer.
 */
const addressOf = ({ name, email }: { name: string; email: string }) => ({ name, email })

export default (store: Store): Area => ({
  'mail/get-templates': call({}, () => mailTemplates.map(withoutHtml)),
  'mail/get-template': textCall({ id: 'integer', guid: 'text' }, mailTemplates),
  'mail/get-signatures': call({}, () => mailSignatures.map(withoutHtml)),
  'mail/get-signature': textCall({ id: 'integer', guid: 'text' }, mailSignatures),
  'mail/get-product-templates': call({}, () => productTemplates.map(withoutHtml)),
  'mail/get-product-template': textCall({ id: 'integer' }, productTemplates),
  'mail/get-product-data': call({ product_spec_id: 'integer' }, ({ body }) => {
    const products = store.recordsOf(product)
    const isMeant = ({ productspecid }: Row) => productspecid === body.product_spec_id
    // The number belongs to a specification, which is a row below a product. So the product that
    // has such a row is looked for first, and the row itself is then taken from it; both are
    // needed for the price, the names and the picture.
    const row = products.all.find((each) => products.rowsOf('spec', each).some(isMeant))
    const found = row && products.rowsOf('spec', row).find(isMeant)
    if (!found) return null
    const spec = withProduct(found, row)
    const guid = `${mainPictureOf(products, row, found)?.imageguid ?? ''}`
    // The picture is drawn only if the store has no file under this guid. A file that is already
    // there is kept, and a second request finds the one made by the first.
    if (guid && !store.files.has(guid)) {
      const content = Buffer.from(productPicture(productOf(row)))
      const type = 'image/svg+xml'
      store.files.set(guid, { guid, kind: '501', name: `${guid}.svg`, type, content })
    }
    // The second name steps in when the first is empty. The picture is the guid with a bar behind
    // it, or an empty text without a bar when the specification has no picture.
    return {
      name: spec.goodsename || spec.goodscname,
      code: spec.specno,
      price: spec.fobprice,
      picture: guid && `${guid}|`,
    }
  }),

  'mail/get-customer-contact': call(
    { customer_id: 'integer', contact_id: 'integer' },
    ({ body }) => {
      // Both numbers must belong to the same pair. A contact that exists, but under another
      // customer, gives null just like an unknown one.
      const known = store.contacts.all.find(
        ({ customer, contact }) =>
          customer.id === body.customer_id && contact.id === body.contact_id,
      )
      if (!known) return null
      const { customer, contact } = known
      return {
        customer: {
          id: customer.id,
          code: customer.custno,
          name: customer.custname,
          short_name: customer.shortname,
          address: customer.address,
          source: '',
          country: customer.country,
          phone: customer.telno,
          fax: '',
        },
        contact: {
          id: contact.id,
          name: contact.linkname,
          position: contact.headship,
          phone: contact.linktel,
          mobile: contact.linkmobile,
          email: contact.linkemail,
          customer_id: customer.id,
          address: '',
          fax: '',
        },
      }
    },
  ),

  'mail/find-address': call({ pattern: 'text' }, ({ body }) =>
    [...users, ...contactsOf(store)].filter(matching(body.pattern)).slice(0, 10).map(addressOf),
  ),
  'mail/pick-contact': call(
    { pattern: 'text', ...pageFields, last_id: 'integer?' },
    ({ body: { pattern, page_size, page_index } }) =>
      // This one counts its pages from 0.
      pageRows(contactsOf(store).filter(matching(pattern)), {
        page_size,
        page_index: page_index + 1,
      }),
  ),
  'mail/get-user-mails': call({ op_codes: 'texts' }, ({ body }) =>
    users.filter(({ code }) => body.op_codes.includes(code)).map(addressOf),
  ),
  'mail/get-user-group-mails': call({ groups: 'integers' }, ({ body }) =>
    mailsOfGroups(body.groups),
  ),
  'mail/get-mail-groups': call({}, () => mailGroups.map(({ id, name }) => ({ id, name }))),
  'mail/get-mail-group-mails': call({ groups: 'integers' }, ({ body }) =>
    mailsOfGroups(body.groups),
  ),
})

/** Whom one can still write to. */
function contactsOf(store: Store) {
  // One mark is enough to drop an entry: a customer with the status '1' takes all his contacts
  // with him, while isbreak concerns the single contact.
  const reached = store.contacts.all.filter(
    ({ customer, contact }) => customer.status !== '1' && contact.isbreak !== '1',
  )
  // Name, address and customer name are made into text here because matching joins them into one
  // string. A contact without an address stays in the list with an empty one.
  return reached.map(({ customer, contact }) => ({
    contact_id: contact.id,
    customer_id: customer.id,
    customer_code: customer.custno,
    customer_name: `${customer.custname}`,
    short_name: customer.shortname,
    name: `${contact.linkname}`,
    email: `${contact.linkemail ?? ''}`,
  }))
}

/**
 * Keeps the lists small; the text of a single item is fetched through textCall. The originals stay
 * whole, as a new object is built for each item.
 */
const withoutHtml = (item: object) =>
  Object.fromEntries(Object.entries(item).filter(([name]) => name !== 'html'))

/** Answers the text alone, without an envelope. */
function textCall(fields: Fields, items: readonly { id: number; html: string }[]): Handler {
  // A handler written out by hand, because the answer is the HTML itself with its own content
  // type.
  return {
    method: 'POST',
    answer(exchange) {
      // Asked for its effect alone, before the body is read. It has to stand here because this
      // handler isn't built by call.
      exchange.caller()
      const body: Record<string, unknown> = readBody(exchange, fields)
      const item = items.find(({ id }) => id === body.id)
      const { html } = existing(item, '这个模板', 'such template')
      return { type: 'text/html; charset=utf-8', content: html }
    },
  }
}

/**
 * Looks for the pattern anywhere in name, address and customer name, whatever the case: 'LTD'
 * finds 'Example Ltd'. The pattern is lowered once and the returned test is then used for each
 * entry. An empty pattern lets everybody through. Users have no customer name, and an empty text
 * takes its place.
 */
function matching(pattern: string) {
  const wanted = pattern.toLowerCase()
  return ({ name, email, ...row }: { name: string; email: string; customer_name?: string }) =>
    `${name} ${email} ${row.customer_name ?? ''}`.toLowerCase().includes(wanted)
}

function mailsOfGroups(ids: number[]) {
  // Groups name departments, and departments lead to users. Since the users are filtered only
  // once, somebody whose department is in two of the groups still appears once. Unknown groups add
  // nobody.
  const departments = mailGroups.filter(({ id }) => ids.includes(id)).flatMap((g) => g.departments)
  return users.filter(({ departmentId }) => departments.includes(departmentId)).map(addressOf)
}
