/*
 * Describes the form of the customer module as plain data, built when the file loads. Each field
 * call merges the defaults of its kind with the options given here, and formGroup then makes a
 * list form and an edit form from the same fields. Nothing here reads or checks records.
 */
import { choice, field, formGroup, type ModuleForms } from './form.ts'

/**
 * Has to stand above customer, which uses it as soon as it is evaluated. The lengths replace the
 * default of 100 for text.
 */
const contact = [
  field('text', 'name', '联系人', 'Contact', { required: true, length: 50 }),
  field('text', 'position', '职位', 'Position', { length: 50 }),
  field('text', 'tel', '电话', 'Phone', { length: 30 }),
  field('text', 'email', '邮箱', 'Email', { length: 100 }),
  field('flag', 'ismain', '主要联系人', 'Main contact'),
]

/**
 * The first id plus the style gives the form ids: 10001 for the list, 10002 for editing. The port
 * names country as its parent field, so renaming country means changing both. The group texts
 * match the Chinese headings in groupNames, and fields without one get an empty group.
 */
export const customer: ModuleForms = {
  moduleId: 100,
  module: 'customer',
  main: formGroup(
    'customer',
    { zh: '客户', en: 'Customer' },
    10001,
    [
      field('text', 'code', '客户编号', 'Customer no.', { data_type: 15, length: 20 }),
      field('text', '__code', '客户编号', 'Customer no.', { is_visible: false }),
      field('text', 'name', '客户名称', 'Customer', { required: true, length: 200 }),
      field('text', 'shortname', '客户简称', 'Short name', { length: 50 }),
      choice('custtype', '客户类型', 'Customer type', 'DictCustType'),
      choice('country', '国家', 'Country', 'DictCountry', { required: true }),
      choice('port', '目的港', 'Port', 'DictHaven', { parent_field_name: 'country' }),
      field('text', 'city', '城市', 'City', { length: 50 }),
      field('text', 'address', '地址', 'Address', { length: 500 }),
      field('text', 'tel', '电话', 'Phone', { length: 30, group: '联系方式' }),
      field('text', 'website', '网站', 'Website', { length: 100, group: '联系方式' }),
      choice('currency', '币种', 'Currency', 'DictCurrency', { group: '交易条件' }),
      choice('priceterm', '价格条款', 'Price terms', 'DictPriceTerm', { group: '交易条件' }),
      choice('settlemode', '付款方式', 'Terms of payment', 'DictSettleMode', { group: '交易条件' }),
      field('decimal', 'credit', '信用额度', 'Credit limit', { group: '交易条件' }),
      field('user', 'opcode', '业务员', 'Salesperson', { required: true }),
      field('date', 'createdate', '建档日期', 'Created on', { is_readonly: true }),
      field('flag', 'isactive', '启用', 'Active', { default_value: '1' }),
      field('memo', 'remark', '备注', 'Remarks'),
    ],
    [formGroup('linker', { zh: '联系人', en: 'Contacts' }, 10011, contact)],
  ),
}
