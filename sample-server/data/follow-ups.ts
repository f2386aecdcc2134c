// Kinds of follow-ups, which each company makes for itself.
import { billedCustomers, dateAfter } from './modules/sample-bills.ts'
import { choice, field, formGroup, hidden, type Field, type Row } from './forms/form.ts'
import { nameOfUser } from './users.ts'

/**
 * Ties together what one kind needs: fields for its form, card and boxes for its list, and
 * makeRecords for its rows. The names in card and the properties that holds reads have to be keys
 * of those rows.
 */
export interface FollowUpKind {
  id: number
  name: string
  /** 0: other records wait here to be finished; 1: people make them. */
  source: 0 | 1
  /**
   * Set for the samples alone, whose fields include state and whose rows start with _approvestatus
   * '0'.
   */
  isApproved?: boolean
  /**
   * Such rows need the __product entries that ofContract copies from the contract.
   */
  hasPictures?: boolean
  fields: Field[]
  /** The lines of a card. */
  card: string[][]
  boxes: { id: number; name: string; holds: (row: Row) => boolean }[]
  steps?: Steps
  /** By the fields that they fill; tables are named as in those of modules. */
  formulas?: Record<string, string>
  /**
   * Gets the contracts whatever the source; the samples ignore them and build their rows from a
   * fixed list.
   */
  makeRecords: (contracts: Row[]) => Row[]
}

/**
 * A second level below a follow-up, with a form of its own. Its id shares one list with those of
 * the kinds in followUpForms, so it has to differ from them.
 */
interface Steps {
  id: number
  name: string
  fields: Field[]
  card: string[][]
  /**
   * Takes the row of a follow-up, not a contract, and derives the steps from its propertyid and
   * deliverydate.
   */
  rowsOf: (row: Row) => Row[]
}

/**
 * The two tests are exact opposites, so a row lands in one box only. They compare with the string
 * '1': a missing value, or the number 1, counts as unfinished.
 */
const boxes = [
  { id: 1, name: '未完成', holds: ({ isfinished }: Row) => isfinished !== '1' },
  { id: 6, name: '已完成', holds: ({ isfinished }: Row) => isfinished === '1' },
]

/**
 * Spreading copies the list but not the Field objects, so the kinds share them and a change to one
 * shows in all. propertyid is invisible, which keeps it out of searchFields.
 */
const common = [
  ...hidden('int', 'propertyid'),
  field('user', 'opcode', '跟单员', 'Merchandiser'),
  field('dateTime', 'createtime', '创建时间', 'Created on', { is_readonly: true }),
]

const state = hidden('text', '_opcode', '_opname', '_approvestatus', '_execstatus')

/**
 * The order matters: a step's position gives both its id and its planned date, so inserting a name
 * shifts those after it.
 */
const stepNames = ['确认样', '大货投产', '中期验货', '尾期验货', '订舱']

/** The goods stand in front of each row. */
const pictures = (contract: Row) =>
  Object.fromEntries(Object.entries(contract).filter(([name]) => name.startsWith('__product')))

/** What a follow-up tells of its contract, whatever becomes of that. */
export const ofContract = ({ contractno, custname, deliverydate, ...contract }: Row): Row => ({
  contractno,
  custname,
  deliverydate,
  ...pictures(contract),
})

/**
 * Filters before it slices, so the limit of 70 counts matching contracts only and keeps the last
 * ones in the order given. The contract's id becomes the propertyid, from which the steps derive
 * theirs.
 */
const orders = (contracts: Row[]): Row[] =>
  contracts
    .filter(({ status, execstatus }) => status === '0' && execstatus === '1')
    .slice(-70)
    .map((contract) => ({
      propertyid: contract.id,
      remark: '',
      isfinished: '0',
      opcode: contract.opcode,
      createtime: contract.createtime,
      ...ofContract(contract),
    }))

/** What formulas call the form of the samples. */
const samples = '{MainTrackEdit_TrackID_2.EditTable_2}'

export const followUpKinds: FollowUpKind[] = [
  {
    id: 1,
    name: '大货跟单',
    source: 0,
    hasPictures: true,
    fields: [
      field('text', 'contractno', '合同号', 'Contract no.', { is_readonly: true }),
      field('text', 'custname', '客户', 'Customer', { is_readonly: true }),
      field('date', 'deliverydate', '交货日期', 'Delivery date', { is_readonly: true }),
      field('memo', 'remark', '跟单情况', 'Progress'),
      field('flag', 'isfinished', '完成', 'Finished'),
      ...common,
    ],
    card: [['contractno'], ['custname'], ['remark'], ['opcode', 'deliverydate']],
    boxes,
    steps: {
      id: 11,
      name: '跟单节点',
      fields: [
        ...hidden('int', 'propertyid'),
        field('text', 'stepname', '节点', 'Step', { is_readonly: true }),
        field('date', 'plandate', '计划日期', 'Planned for'),
        field('date', 'donedate', '完成日期', 'Finished on'),
        field('text', 'remark', '备注', 'Remarks', { length: 200 }),
      ],
      card: [['stepname'], ['plandate', 'donedate'], ['remark']],
      // Contract 12 gets the step ids 121 to 125; with more than ten steps they would run into
      // those of contract 13. The offsets from the delivery date are (index - 5) * 7, so -35 for
      // the first step and -7 for the last. Without a delivery date the plan stays null, as
      // Date.parse would give NaN.
      rowsOf: ({ propertyid, deliverydate }) =>
        stepNames.map((stepname, index) => ({
          propertyid: Number(propertyid) * 10 + index + 1,
          stepname,
          plandate: deliverydate
            ? dateAfter(Date.parse(`${deliverydate}`), (index - stepNames.length) * 7)
            : null,
          donedate: null,
          remark: '',
        })),
    },
    makeRecords: orders,
  },
  {
    id: 2,
    name: '样品跟单',
    source: 1,
    isApproved: true,
    fields: [
      field('text', 'samplename', '样品', 'Sample', { required: true, length: 100 }),
      choice('custname', '客户', 'Customer', 'DictCustFast'),
      field('date', 'senddate', '寄出日期', 'Sent on'),
      field('decimal', 'price', '单价', 'Price'),
      field('int', 'quantity', '数量', 'Quantity'),
      field('decimal', 'amount', '金额', 'Amount', { is_readonly: true }),
      field('memo', 'remark', '客户反馈', 'What the customer says'),
      ...common,
      ...state,
    ],
    formulas: { [`${samples}.[amount]`]: `${samples}.[quantity] * ${samples}.[price]` },
    card: [['samplename'], ['custname', 'senddate'], ['remark'], ['opcode']],
    boxes: [{ id: 1, name: '全部', holds: () => true }],
    // Dates count back from now, so the samples never look old: the first has offsets of -5 for
    // its creation and -3 for its sending. The amount agrees with the formula, such as 3 * 12.5 =
    // 37.5 for the third.
    makeRecords: () =>
      ['铸铁煎锅 24cm', '橡木砧板', '陶瓷马克杯', '花园剪'].map((samplename, index) => {
        const opcode = index % 2 ? 'linyue' : 'demo'
        // Only customers of the sample's own user qualify. The index is that of the sample, so the
        // third one takes demo's third customer, and the name is empty if there are too few.
        const own = billedCustomers().filter(({ owner }) => owner === opcode)
        return {
          propertyid: index + 1,
          samplename,
          custname: own[index]?.name ?? '',
          senddate: dateAfter(Date.now(), -3 * (index + 1)).slice(0, 10),
          price: 12.5,
          quantity: index + 1,
          amount: 12.5 * (index + 1),
          remark: '',
          opcode,
          createtime: dateAfter(Date.now(), -5 * (index + 1)),
          _opcode: opcode,
          _opname: nameOfUser(opcode),
          _approvestatus: '0',
          _execstatus: '0',
        }
      }),
  },
  {
    id: 5,
    name: '信用证单据',
    source: 0,
    fields: [
      field('text', 'contractno', '合同号', 'Contract no.', { is_readonly: true }),
      field('text', 'custname', '客户', 'Customer', { is_readonly: true }),
      field('memo', 'remark', '单据情况', 'State of the documents'),
      field('flag', 'isfinished', '完成', 'Finished'),
      ...common,
    ],
    card: [['contractno'], ['custname'], ['remark']],
    boxes,
    // Chooses by payment before orders applies its limit, so other contracts don't use up the 70.
    // The template string lets a missing paymodel simply fail the test.
    makeRecords: (contracts) =>
      orders(contracts.filter(({ paymodel }) => `${paymodel}`.includes('信用证'))).slice(-8),
  },
]

/** All of them, with the steps below their records: each has forms of its own. */
export const followUpForms = followUpKinds.flatMap((kind) => [
  kind,
  ...(kind.steps ? [kind.steps] : []),
])

/** By which a kind is searched. */
export const followUpSearch = ({ fields }: Pick<FollowUpKind, 'fields'>) => ({
  moduleId: 3900,
  main: formGroup('', { zh: '', en: '' }, 0, fields),
  searchFields: fields
    .filter(({ definition }) => definition.is_visible !== false)
    .map(({ name }) => name),
})
