/*
 * Describes contact records (module 900) with the comments written on them, and makes up sample
 * rows for both. The two field lists are exported because the customer module shows the same
 * records and comments under a customer. The function records turns at most two contacts of each
 * billed customer into records that reuse the contact's id, and commentsOf relies on that id to
 * give a comment to the record of a customer's first contact.
 */
import { choice, field, formGroup, hidden, type Row } from '../forms/form.ts'
import { nameOfUser } from '../users.ts'
import { defineModule } from './module.ts'
import { attachmentGroup } from './parts.ts'
import { billedCustomers, dateAfter } from './sample-bills.ts'

/** What was said to a customer, on a page of its own and on that of the customer. */
export const contactRecordFields = [
  ...hidden('int', 'id', 'custid', 'customerid'),
  ...hidden('text', 'recguid', 'opcode', 'reminded', 'status'),
  choice('custname', '客户', 'Customer', 'DictCustFast', {
    required: true,
    parent_field_name: 'custid',
  }),
  field('dateTime', 'contacttime', '联系时间', 'Contacted on', { required: true }),
  field('text', 'linker', '联系人', 'Contact', { length: 50 }),
  field('memo', 'content', '联系内容', 'What it was about'),
  field('dateTime', 'remindtime', '提醒时间', 'Remind me on'),
  field('int', 'isfinished', '已完成', 'Completed', { is_visible: false }),
  field('text', 'opname', '业务员', 'Salesperson', { is_readonly: true }),
  field('text', 'occasion', '场合', 'Occasion', { is_custom: true }),
]

/**
 * Carries both customerid and custcontactid because the groups that use it link differently: here
 * the master is custcontactid, under a customer it is customerid with custcontactid as parent.
 */
export const commentFields = [
  ...hidden('int', 'id', 'customerid', 'custcontactid'),
  ...hidden('text', 'opcode', 'status'),
  field('text', 'opname', '业务员', 'Salesperson', { length: 50 }),
  field('dateTime', 'createtime', '时间', 'Written on'),
  field('dateTime', 'edittime', '修改时间', 'Changed on'),
  field('memo', 'comments', '批注内容', 'Comment'),
]

/**
 * The index drives the variation: the first contact gets an offset of -20 and isfinished 0, the
 * second -40 and isfinished 1. The customer's id goes into both custid, the parent field of the
 * custname choice, and customerid, the master of the group on the customer's page.
 */
const records = (): Row[] =>
  billedCustomers().flatMap((customer) =>
    customer.contacts.slice(0, 2).map((person, index) => ({
      id: person.id,
      recguid: `contact-record-${person.id}`,
      custid: customer.id,
      customerid: customer.id,
      custname: customer.name,
      contacttime: dateAfter(Date.now(), -20 * (index + 1), '10:30:00'),
      linker: person.name,
      content: index ? '寄送样品，对方确认收到。' : '讨论下一季的新品和价格。',
      remindtime: null,
      reminded: '0',
      isfinished: index,
      opcode: customer.owner,
      opname: nameOfUser(customer.owner),
      status: '0',
    })),
  )

/**
 * Filled once, when the module loads. A customer without contacts adds undefined, which no
 * Number(id) can equal.
 */
const firstContacts = new Set(billedCustomers().map(({ contacts }) => contacts[0]?.id))

/**
 * Yields one comment or none. The id is converted first, since a Set does not treat '7' and 7 as
 * equal.
 */
const commentsOf = ({ id, custid }: Row): Row[] =>
  firstContacts.has(Number(id))
    ? [
        {
          id: Number(id),
          customerid: custid,
          custcontactid: id,
          opcode: 'boss',
          opname: '顾岚',
          createtime: dateAfter(Date.now(), -10, '16:20:00'),
          edittime: dateAfter(Date.now(), -10, '16:20:00'),
          comments:
            '下次联系时请一并确认包装要求、唛头和交货期，并把去年同期的销量发给对方参考；如果对方提出降价，先报给我，不要当场答应。',
          status: '0',
        },
      ]
    : []

export const contactInfo = defineModule(900, {
  main: formGroup(
    'contact_info',
    { zh: '联系记录', en: 'Contact record' },
    90011,
    contactRecordFields,
    {
      overview: ['custname', 'linker', 'contacttime'],
      list: {
        card: [['custname'], ['linker', 'contacttime'], ['content'], ['opname', 'remindtime']],
        columns: ['custname', 'linker', 'contacttime', 'content', 'remindtime', 'opname'],
      },
      structure: { catalog_id: 90001, log_kind: 90001, func_id: 90001 },
      sub: [
        formGroup('comment', { zh: '批注', en: 'Comments' }, 90021, commentFields, {
          master: 'custcontactid',
          // No form of them is described.
          structure: { form_id: 0, form_id_edit: 0, form_id_detail: 0, form_id_detail_view: 0 },
          path: 'message/get-contact-info-comment',
          request: { bill_id: 'integer' },
          rows: commentsOf,
        }),
        attachmentGroup(900),
      ],
    },
  ),
  listPath: 'batch-get',
  searchFields: ['custname', 'linker', 'content', 'contacttime'],
  quickFields: ['custname', 'linker', 'content'],
  imports: [{ kind: 900001, from: 100, fields: { custname: 'custname' } }],
  makeRecords: records,
})
