/*
 * Describes the sales contract of module 1700 as plain data: a head of contract fields with one
 * table of goods below it. The goods are built first because the head's group takes them as its
 * sub-table. In index.ts, makeForms picks the form for the short layout by the module number 1700
 * and the group name main, so both values are more than labels.
 */
import { choice, field, formGroup, record, type ModuleForms } from './form.ts'

/**
 * The calls of record are spread because each gives several fields, the visible one and one with
 * an underscore for the key. So specno names _goodsno as its parent, the key of the product, and
 * not the text that the user sees. Renaming goodsno means changing that parent too.
 */
const goods = [
  ...record('goodsno', '产品编号', 'Product no.', 'DictInputProduct', { required: true }),
  ...record('specno', '规格编号', 'Spec no.', 'DictInputSpec', { parent_field_name: '_goodsno' }),
  field('text', 'goodsname', '中文品名', 'Chinese name', { length: 200 }),
  field('text', 'goodsename', '英文品名', 'English name', { length: 200 }),
  choice('goodsunit', '单位', 'Unit', 'DictUnit', { required: true }),
  field('decimal', 'goodsnum', '数量', 'Quantity', { required: true }),
  field('decimal', 'price', '单价', 'Price', { precision: 4, required: true }),
  field('decimal', 'amount', '金额', 'Amount', { is_readonly: true }),
  field('int', 'packnum', '每箱数量', 'Pieces per carton'),
  field('int', 'boxnum', '箱数', 'Cartons'),
  choice('stdunit', '标准单位', 'Standard unit', 'DictUnit', { is_visible: false }),
  field('decimal', 'stdnum', '标准数量', 'Standard quantity', { is_visible: false }),
  field('decimal', 'unitrate', '换算率', 'Unit rate', { is_visible: false, precision: 6 }),
  field('date', 'deliverydate', '交货日期', 'Delivery date'),
  field('text', 'remark', '备注', 'Remarks', { length: 500 }),
]

/**
 * The contact hangs on _custname in the same way, so it must follow any new name of custname. The
 * number fields bring their hidden partners by hand: contractno has one with two underscores, and
 * the custom field inspector has one with a single underscore.
 */
export const sale: ModuleForms = {
  moduleId: 1700,
  module: 'sale',
  main: formGroup(
    'main',
    { zh: '外销合同', en: 'Sales contract' },
    170011,
    [
      field('text', 'contractno', '合同号', 'Contract no.', { data_type: 15, length: 50 }),
      field('text', '__contractno', '合同号', 'Contract no.', { is_visible: false }),
      field('date', 'contractdate', '合同日期', 'Contract date', { required: true }),
      ...record('custname', '客户', 'Customer', 'DictCustFast', { required: true }),
      ...record('linkman', '联系人', 'Contact', 'DictCustLinkerFast', {
        parent_field_name: '_custname',
      }),
      field('text', 'custpo', '客户订单号', "Customer's order no.", { length: 50 }),
      field('user', 'opcode', '业务员', 'Salesperson', { required: true }),
      choice('currency', '币种', 'Currency', 'DictCurrency', { required: true, group: '条款' }),
      field('decimal', 'exchangerate', '汇率', 'Exchange rate', { precision: 6, group: '条款' }),
      choice('priceterm', '价格条款', 'Price terms', 'DictPriceTerm', { group: '条款' }),
      choice('settlemode', '付款方式', 'Terms of payment', 'DictSettleMode', { group: '条款' }),
      choice('startport', '起运港', 'Port of loading', 'DictHaven', { group: '运输' }),
      choice('endport', '目的港', 'Port of discharge', 'DictHaven', { group: '运输' }),
      field('date', 'deliverydate', '交货日期', 'Delivery date', { group: '运输' }),
      field('decimal', 'amount', '合同金额', 'Amount', { is_readonly: true }),
      choice('approvestatus', '审批状态', 'Approval', 'DictApproveStatus', { is_readonly: true }),
      field('text', 'inspector', '验货编号', 'Inspection no.', {
        data_type: 15,
        is_custom: true,
        control_string: '自动编号|12',
        control_type: 28,
      }),
      field('text', '_inspector', '验货编号', 'Inspection no.', { is_visible: false }),
      field('memo', 'remark', '备注', 'Remarks'),
    ],
    [formGroup('product', { zh: '产品明细', en: 'Goods' }, 170021, goods)],
  ),
}
