/*
 * Describes the customer module (100), with contacts, contact records and attachments as
 * sub-groups, and makes its sample rows from billedCustomers. Customers and their contacts are
 * read from that same list by different routes: makeRecords walks through it, while contactsOf
 * takes the entry at position id - 1, so ids have to run from 1 in list order for contacts to land
 * under their own customer. What depends on the user isn't in the rows but comes from forUser.
 */
import { currencyId } from '../currencies.ts'
import { choice, field, formGroup, hidden } from '../forms/form.ts'
import { Random } from '../random.ts'
import { paymentTermOf } from '../terms.ts'
import { nameOfUser } from '../users.ts'
import { fields } from '../forms/vocabulary.ts'
import { commentFields, contactRecordFields } from './contact-info.ts'
import { defineModule, type Row } from './module.ts'
import { attachmentGroup } from './parts.ts'
import { billedCustomers, dateAfter } from './sample-bills.ts'

/**
 * The names linkname and linkemail are also used outside this list: searchTables looks through
 * both, and the customs declaration imports linkemail from the contact table. Renaming one here
 * means changing it there and in contactsOf, which fills id and linkid with the same contact id.
 */
const contact = [
  ...hidden('int', 'id', 'linkid', 'customerid'),
  ...hidden('text', 'recguid'),
  field('text', 'linkname', '联系人', 'Contact', { required: true, length: 50 }),
  field('text', 'headship', '职位', 'Position', { length: 50 }),
  field('text', 'linktel', '电话', 'Phone', { length: 30 }),
  field('text', 'linkmobile', '手机', 'Mobile', { length: 30 }),
  field('text', 'linkemail', '邮箱', 'Email', { length: 100 }),
  field('date', 'borndate', '生日', 'Birthday'),
  field('text', 'opnames', '负责人', 'Looked after by', { length: 200 }),
  field('flag', 'isbreak', '已离职', 'Has left'),
]

/**
 * Written into grouptype as text, so a retailer becomes '3'. The default_value '1' of that field
 * stands for the importer in this numbering, and renumbering here would shift what that default
 * means.
 */
const kindNumbers = { importer: 1, wholesaler: 2, retailer: 3, 'chain store': 4, 'online shop': 5 }

/** The answer to "customer/contact", and what the list of duplicates shows. */
const contactsOf = (id: number): Row[] =>
  (billedCustomers()[id - 1]?.contacts ?? []).map((person) => ({
    id: person.id,
    linkid: person.id,
    customerid: id,
    recguid: `contact-${person.id}`,
    linkname: person.name,
    headship: person.position,
    linktel: person.phone,
    linkmobile: person.phone,
    linkemail: person.email,
    borndate: null,
    opnames: '',
    isbreak: '0',
  }))

/**
 * The form declares custNo and createDate, whereas rows, lists and searches write custno and
 * createdate; a rename has to cover both spellings. The hidden fields custid and operpurview are
 * left out by makeRecords, since forUser derives them: custid repeats the id, and operpurview is
 * '0000' for a user who may edit and '0100' otherwise. Contact records appear as a sub-group with
 * the shared field lists but without rows, and the comments nested in it name custcontactid as
 * their parent.
 */
export const customer = defineModule(100, {
  main: formGroup(
    'customer',
    { zh: '客户', en: 'Customer' },
    10001,
    [
      field('text', 'custNo', '客户编号', 'Customer no.', { data_type: 15, length: 20 }),
      ...hidden('text', '__custNo'),
      field('text', 'custname', '客户名称', 'Customer', { required: true }),
      field('text', 'shortname', '客户简称', 'Short name', { length: 50 }),
      choice('grouptype', '客户类型', 'Customer type', 'DictCustType', { default_value: '1' }),
      choice('country', '国家', 'Country', 'DictCountry', { required: true }),
      choice('province', '省州', 'State or province', 'DictHaven', {
        parent_field_name: 'country',
      }),
      field('text', 'city', '城市', 'City', { length: 50 }),
      field('text', 'address', '地址', 'Address', { length: 500 }),
      field('text', 'zipcode', '邮编', 'Postcode', { length: 20 }),
      field('text', 'telno', '电话', 'Phone', { length: 30, group: '联系方式' }),
      field('text', 'website', '网站', 'Website', { length: 100, group: '联系方式' }),
      choice('moneykindid', '币种', 'Currency', 'DictCurrency', { group: '交易条件' }),
      choice('pricetermid', '价格条款', 'Price terms', 'DictPriceTerm', { group: '交易条件' }),
      choice('settlemode', '付款方式', 'Terms of payment', 'DictSettleMode', { group: '交易条件' }),
      field('decimal', 'credit', '信用额度', 'Credit limit', { group: '交易条件' }),
      field('text', 'accountno', '银行账号', 'Account no.', { length: 50, group: '交易条件' }),
      choice('mainproduct', '主营产品', 'Main products', 'DictProductDir'),
      ...fields('opcode! opname'),
      field('dateTime', 'createDate', '建档日期', 'Created on', { is_readonly: true }),
      ...fields('approvestatus execstatus id approveflowid status isautono recguid'),
      ...hidden('int', 'custid'),
      ...hidden('text', 'operpurview'),
      field('flag', 'isactive', '启用', 'Active', { default_value: '1' }),
      field('memo', 'summary', '备注', 'Remarks'),
    ],
    {
      overview: ['custname', 'custno', 'country'],
      presets: [
        {
          kind: 1,
          fields: [
            field('text', 'importLicence', '进口许可证', 'Import licence', { is_custom: true }),
            field('int', 'warehouses', '仓库数', 'Warehouses', { is_custom: true }),
          ],
        },
        { kind: 2, fields: [field('int', 'shops', '门店数', 'Shops', { is_custom: true })] },
      ],
      list: {
        card: [['custname'], ['custno', 'grouptype'], ['city', 'opcode'], ['telno']],
        columns: [
          'custname',
          'custno',
          'grouptype',
          'country',
          'city',
          'telno',
          'opcode',
          'settlemode',
          'createdate',
        ],
      },
      structure: { catalog_id: 100, log_kind: 10001, func_id: 10001 },
      sub: [
        formGroup('contact', { zh: '联系人明细', en: 'Contacts' }, 10011, contact, {
          master: 'customerid',
          list: {
            card: [['linkname'], ['headship', 'linktel'], ['linkemail']],
            columns: ['linkname', 'headship', 'linktel', 'linkmobile', 'linkemail'],
          },
          structure: { catalog_id: 10001, log_kind: 10001, func_id: 10002 },
          request: { bill_id: 'integer' },
          // Customer 1 is looked up at index 0. An id of 0 or one beyond the list finds no entry,
          // and the ?? [] in contactsOf turns that into an empty list rather than an error.
          rows: ({ id }) => contactsOf(Number(id)),
        }),
        formGroup(
          'contact_info',
          { zh: '联系记录', en: 'Contact record' },
          10065,
          contactRecordFields,
          {
            master: 'customerid',
            structure: { catalog_id: 10002 },
            request: { bill_id: 'integer' },
            // They are records of their own.
            rows: () => [],
            sub: [
              formGroup('comment', { zh: '批注', en: 'Comments' }, 10071, commentFields, {
                master: 'customerid',
                parent: 'custcontactid',
                isImplied: true,
                path: null,
              }),
            ],
          },
        ),
        attachmentGroup(100),
      ],
    },
  ),
  searchFields: ['custno', 'custname', 'grouptype', 'country', 'opcode', 'createdate', 'isactive'],
  searchTables: { contact: ['linkname', 'linkemail'] },
  quickFields: ['custno', 'custname', 'shortname', 'telno'],
  // Creation dates follow list order and stay in the past: with 40 customers the first gets an
  // offset of -40 * 9 = -360 and the last -9. Ids 20, 40 and so on get status '2', the others '0'.
  // Values such as grouptype and moneykindid are written as text, while credit stays a number.
  makeRecords: () =>
    billedCustomers().map((source, index, all) => {
      // Each customer has its own generator, seeded with 100 plus its id, so its made-up values
      // don't depend on how many customers come before it. They do depend on the order of the
      // draws: postcode, credit, account number, main product. Inserting a draw between them
      // changes those after it. A credit draw of 12 becomes 60000.
      const random = new Random(100 + source.id)
      return {
        id: source.id,
        custno: source.code,
        custname: source.name,
        shortname: source.shortName,
        grouptype: `${kindNumbers[source.kind]}`,
        country: source.country,
        province: source.port,
        city: source.city,
        address: source.address,
        zipcode: `${random.between(10_000, 99_999)}`,
        telno: source.phone,
        website: source.website,
        moneykindid: `${currencyId(source.currency)}`,
        pricetermid: source.tradeTerm,
        settlemode: paymentTermOf(source),
        credit: random.between(1, 40) * 5000,
        accountno: `${random.between(10_000_000, 99_999_999)}`,
        mainproduct: random.pick(['1', '2', '1;2']),
        opcode: source.owner,
        opname: nameOfUser(source.owner),
        createdate: dateAfter(Date.now(), (index - all.length) * 9, '09:15:00'),
        approvestatus: '0',
        execstatus: '0',
        approveflowid: 0,
        // Whoever lacks time for a customer gives it to the public pool.
        status: source.id % 20 === 0 ? '2' : '0',
        isautono: '1',
        recguid: `customer-${source.id}`,
        isactive: '1',
        summary: '',
      }
    }),
  // The second flag hides the important fields of a customer.
  forUser: ({ id }, mayEdit) => ({ custid: id, operpurview: mayEdit ? '0000' : '0100' }),
})
