/** What can be done with a bill, by the numbers on the wire. */
export const approvalOperations = {
  submit: 1,
  comment: 3,
  approve: 4,
  revoke: 5,
  returnToDraft: 6,
  toDraft: 8,
  resume: 9,
  resumeAborted: 10,
  execute: 13,
  finish: 14,
  abort: 15,
}
/**
 * The names of the operations, not their numbers on the wire: `approvalRights` has `revoke` as a
 * key, not 5. A new operation in the table above can be given rights at once, and a misspelt one
 * doesn't compile. Modules name only the operations that they treat specially, and a right of 0
 * isn't the same as a missing one: `inspect` has `execute: 0`, and `billModule` gives it the
 * waiting box because it compares with `undefined`. A test for truth would take that box away.
 */
export type ApprovalOperation = keyof typeof approvalOperations

/** What the system itself fixes of a module, whoever uses it. */
export interface ModuleIdentity {
  /** The module's part of the paths. */
  module: string
  /** Paths that are called otherwise than the module's part and theirs, by the latter. */
  pathNames?: Record<string, string>
  /** Its number or name, by which people know a record. */
  numberField: string
  /**
   * The field with a record's id, if that isn't "id"; the default is set by those who read this,
   * such as `billModule`. Bills then have both: `fieldsOfHead` adds a hidden number field of this
   * name behind the usual `id`, and the head gets the same value in each. A payment made from
   * draft 12 has 12 as `id` and as `paymentreqid`. The goods refer to their bill by `id`, so that
   * one has to stay even where this is set.
   */
  idField?: string
  /**
   * The field with the time of a record, if that isn't "createtime". `billModule` fills it from
   * `createtime` only where the head has nothing there yet, so a date that the draft brings along
   * is kept, and the bill's own `values` can still replace it afterwards. Unlike for `idField`,
   * `fieldsOfHead` adds no field for it: it adds `createtime` to every bill, but a name such as
   * `occurdate` has to stand in the bill's own `head` if the form is to have it.
   */
  timeField?: string
  /** Where its records say how far they are, if nobody approves them. */
  stageField?: string
  /** The right to change records, if that isn't the module's first. */
  editRight?: number
  /** Rights that do as well, since no record tells by which one it was made. */
  alsoEditedWith?: number[]
  /** The right to delete them, if whoever may change them needs another one. */
  deleteRight?: number
  /** The right to change records that are approved, unless what is found out later stands in them, too. */
  approvedEditRight?: number
  /** The right to delete records that were changed after their approval. */
  changedDeleteRight?: number
  /** Kinds of records, each with a right of its own: the field with the kind's number, and the rights by these. */
  kinds?: { field: string; rights: number[] }
  /**
   * The rights that its approval operations need; 0: none. Who may change a bill submits it, and needs no right to
   * approve it or to give it back. A module without them has no approval.
   */
  approvalRights?: Partial<Record<ApprovalOperation, number>>
  /** The system option that must be "2" for the approval centre to have its records. */
  approvalOption?: number
  /** Whose rules its numbers follow, if not its own: a power and a child number. */
  numbering?: [power: number, child: number]
  /** What formulas call the head of its bills, their goods, their costs and their fees. */
  formulaTables?: string[]
  /** The number of its formulas, if that isn't the module's first. */
  formulaKind?: number
}

/** Every module of bills by its number. */
export const catalogue = {
  // Copies of the stock, which are counted.
  1: { module: 'checkCopy', numberField: 'copyno', idField: 'checkid', stageField: '' },
  100: {
    module: 'customer',
    numberField: 'custno',
    timeField: 'createdate',
    editRight: 10002,
    formulaTables: ['frmCustEdit.FTTblMain'],
    formulaKind: 101,
    approvalRights: { revoke: 0 },
    approvalOption: 10006,
  },
  400: {
    module: 'express',
    numberField: 'invoiceno',
    editRight: 40009,
    formulaTables: ['frmSoonEdit.FTTable1', 'SoonProductInfo.FTWriteProduct'],
    approvedEditRight: 40008,
    approvalRights: { resume: 40013, finish: 40012, revoke: 40005 },
  },
  501: {
    module: 'product',
    numberField: 'goodscode',
    idField: 'productid',
    editRight: 50104,
    formulaTables: ['frmProductInfo.ftblMain'],
    formulaKind: 501,
  },
  900: {
    module: 'contact_info',
    pathNames: {
      structure: 'message/structure-contact-info',
      'field-list': 'message/field-list-contact-info',
      'batch-get': 'message/batch-contact-info',
      query: 'message/query-contact',
      'quick-query': 'message/quick-query-contact',
      save: 'message/save-contact-info',
    },
    numberField: 'id',
    timeField: 'contacttime',
    editRight: 90011,
    deleteRight: 90012,
  },
  1600: {
    module: 'quotation',
    numberField: 'quotedno',
    formulaTables: [
      'frmQuotedEdit.FTTable1',
      'QuotedProductInfo.FTWriteProduct1',
      'QuotedCost.FTblYSB',
      'QuotedPayInfo.FTTable1',
    ],
    approvedEditRight: 160008,
    approvalRights: { comment: 0, resume: 160009, finish: 160009, revoke: 160002 },
  },
  1700: {
    module: 'sale',
    numberField: 'contractno',
    formulaTables: [
      'frmContractEdit.FTTable1',
      'ContractProductInfo.FTWriteProduct1',
      'ContractCostInfo.FTblYSB',
      'ContractPayInfo.FTTable1',
    ],
    approvedEditRight: 170011,
    changedDeleteRight: 170016,
    approvalRights: {
      resume: 170018,
      finish: 170014,
      revoke: 170006,
      abort: 170007,
      resumeAborted: 170007,
    },
  },
  1801: {
    module: 'task',
    numberField: 'taskno',
    numbering: [1801, 3],
    kinds: { field: 'producttype', rights: [180101, 180116, 180117] },
    formulaTables: ['frmTaskEdit.FTTable1', 'frmTaskProductInfoWrite.FtWriteProduct'],
    approvedEditRight: 180109,
    approvalRights: {
      resume: 180113,
      finish: 180112,
      revoke: 180102,
      abort: 180103,
      resumeAborted: 180103,
    },
  },
  1802: {
    module: 'inquireTask',
    numberField: 'inquiretaskno',
    formulaTables: ['frmInquireTaskEdit.FTTable1', 'InquireTaskProductInfo.ftwrtprdctInquiretask'],
    approvedEditRight: 180207,
    approvalRights: {
      submit: 0,
      resume: 180210,
      finish: 180210,
      revoke: 180208,
      abort: 180209,
      resumeAborted: 180209,
    },
  },
  2000: {
    module: 'production',
    numberField: 'produceno',
    kinds: { field: 'producetype', rights: [200001, 200001] },
    formulaTables: ['frmProduceEdit.FTTable1', 'frmProduceProductInfoWrite.FTWriteProduct'],
    approvedEditRight: 200011,
    changedDeleteRight: 200034,
    approvalRights: {
      resume: 200015,
      finish: 200014,
      toDraft: 200003,
      abort: 200004,
      resumeAborted: 200004,
    },
  },
  2101: {
    module: 'purchase',
    numberField: 'stockno',
    kinds: { field: 'stocktype', rights: [210101, 210120, 210121] },
    formulaTables: [
      'frmStockEdit.FTTable1',
      'frmStockProductInfoWrite.FtWriteProduct',
      'FromContronYsb.FTblYSB',
      'frmStockPayInfo.FTTable1',
    ],
    approvedEditRight: 210111,
    changedDeleteRight: 210115,
    approvalRights: {
      resume: 210116,
      finish: 210113,
      revoke: 210103,
      abort: 210104,
      resumeAborted: 210104,
    },
  },
  2400: {
    module: 'inspect',
    pathNames: { structure: 'inspect/structure-ex' },
    numberField: 'inspectno',
    formulaTables: ['frmInspectEdit.FTTable1', 'InspectProduct.ftwpSchedule'],
    approvalRights: { toDraft: 240003, resume: 240011, execute: 0, finish: 240010 },
  },
  3000: {
    module: 'shipmentPlan',
    numberField: 'carryinvoiceno',
    formulaTables: [
      'frmCarryPlanEdit.FTTable1',
      'CarryPlanProduct.FTWPCarryPlan',
      'CarryPlanConstInfo.FTblYSB',
      'CarryDetailPayInfo.FTTable1',
    ],
    approvedEditRight: 300011,
    approvalRights: { submit: 0, resume: 300010, finish: 300009, revoke: 300005 },
  },
  3001: {
    module: 'shipment',
    numberField: 'carryinvoiceno',
    formulaTables: [
      'frmCarryDetailEdit.FTTable1',
      'CarryDetailProduct.FTWPCarryDetail',
      'ContractCostInfo.FTblYSB',
      'CarryDetailPayInfo.FTTable1',
    ],
    approvedEditRight: 300108,
    approvalRights: { resume: 300110, finish: 300109, revoke: 300105 },
  },
  3101: {
    module: 'declaration',
    numberField: 'invoiceno',
    numbering: [3101, 3101001],
    editRight: 310109,
    formulaTables: [
      'frmBill_DeclareEdit.FTTable1',
      'frmBill_DeclareWriteProduct.FTWriteProduct',
      'FrmBill_HSB.FTblYSB',
      'frmChargeInfo.FTTable1',
    ],
    approvedEditRight: 310108,
    approvalRights: { resume: 310110, finish: 310107, revoke: 310106 },
  },
  3102: {
    module: 'settlement',
    numberField: 'invoiceno',
    numbering: [3102, 3102001],
    editRight: 310211,
    formulaTables: [
      'frmBill_SettleEdit.FTTable1',
      'frmBill_SettleWriteProduct.WriteProduct',
      'FrmBill_HSB.FTblYSB',
      'frmChargeInfo.FTTable1',
    ],
    approvedEditRight: 310210,
    approvalRights: { resume: 310212, finish: 310212, revoke: 310206 },
  },
  3103: {
    module: 'invoice',
    numberField: 'noticeno',
    numbering: [3103, 3103001],
    editRight: 310308,
    formulaTables: [
      'frmBillingNotificateEdit.FTTable1',
      'frmBillingNotificateProduct.WriteProduct',
      'FrmBill_HSB.FTblYSB',
      'frmBillNoticeChargeInfo.FTTable1',
    ],
    approvalRights: { resume: 310310, finish: 310309, revoke: 310306 },
  },
  3201: {
    module: 'payIn',
    numberField: 'bankslipno',
    timeField: 'occurdate',
    stageField: 'slipstatus',
    formulaTables: ['frmPayInEdit.FTTable1'],
    approvalRights: { revoke: 0 },
  },
  3202: {
    module: 'payment',
    numberField: 'paymentreqno',
    idField: 'paymentreqid',
    timeField: 'occurdate',
    formulaTables: ['frmPayOutEdit.FTTable1'],
    approvedEditRight: 320210,
    approvalRights: { resume: 320224, finish: 320208, revoke: 320206 },
  },
  3207: {
    module: 'fee',
    numberField: 'feeno',
    idField: 'feeid',
    formulaTables: ['frmFeeEdit.FTTable1'],
    approvedEditRight: 320707,
    approvalRights: { resume: 320710, finish: 320709, revoke: 320705 },
  },
  3208: {
    module: 'otherPayOut',
    numberField: 'reqno',
    timeField: 'occurdate',
    formulaTables: ['FrmOthPayOutEdit.FTTable1'],
    approvedEditRight: 320812,
    approvalRights: { resume: 320808, finish: 320807, revoke: 320806 },
  },
  3209: {
    module: 'otherPayIn',
    numberField: 'reqno',
    timeField: 'occurdate',
    formulaTables: ['FrmOthPayInEdit.FTTable1'],
    approvedEditRight: 320912,
    approvalRights: { resume: 320908, finish: 320907, revoke: 320906 },
  },
  3800: {
    module: 'sample',
    numberField: 'sampleno',
    numbering: [3000, 0],
    formulaTables: ['frmSampleEdit.FTTable1'],
    approvedEditRight: 380009,
    approvalRights: {
      submit: 0,
      resume: 380015,
      finish: 380010,
      revoke: 380002,
      abort: 380011,
      resumeAborted: 380011,
    },
  },
  4100: {
    module: 'inquire',
    numberField: 'inquireno',
    alsoEditedWith: [410017, 410018],
    formulaTables: ['frmInquireEditNew.FTTable1', 'frmInquireWriteProductInfo.FTWriteProduct1'],
    approvedEditRight: 410007,
    approvalRights: {
      submit: 0,
      resume: 410008,
      finish: 410008,
      revoke: 410011,
      abort: 410009,
      resumeAborted: 410009,
    },
  },
  4101: {
    module: 'inquireGen',
    numberField: 'inquireno',
    formulaTables: ['frmInquireGenEdit.FTTable1', 'frmInquireGenWriteProductInfo.FTWriteProduct1'],
    approvedEditRight: 410107,
    approvalRights: { submit: 0, resume: 410108, finish: 410114, revoke: 410111 },
  },
  4500: {
    module: 'payCent',
    numberField: 'jsdno',
    timeField: 'jsdate',
    formulaTables: ['FrmuPaycentEdit.FTTable1'],
    approvalRights: { comment: 0, resume: 450006, finish: 450006, revoke: 450008 },
  },
  5500: {
    module: 'sampleNotify',
    numberField: 'notifyno',
    numbering: [3000, 0],
    formulaTables: ['frmSampleNotifyEdit.FTTable1', 'SampleNotifyINFOProduct.FTWriteProduct1'],
    formulaKind: 550006,
    approvedEditRight: 550007,
    approvalRights: {
      submit: 0,
      resume: 550019,
      finish: 550019,
      toDraft: 550006,
      abort: 550018,
      resumeAborted: 550016,
    },
  },
  6301: {
    module: 'notify',
    numberField: 'scheduleno',
    formulaTables: ['frmProductNotifyEdit.FTTable1', 'OutStoreNotifyProduct.ftwrtprdctInfo'],
    formulaKind: 630121,
  },
  6311: {
    module: 'produceInstore',
    numberField: 'instoreno',
    numbering: [6311, 631101],
    formulaTables: ['frmProduceInstoreEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    formulaKind: 631121,
    approvedEditRight: 631108,
    approvalRights: { revoke: 0, resume: 631111, finish: 631110 },
  },
  6312: {
    module: 'purchaseInstore',
    numberField: 'instoreno',
    numbering: [6312, 631201],
    formulaTables: ['frmPurchaseInstoreEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    formulaKind: 631221,
    approvedEditRight: 631212,
    approvalRights: { revoke: 0, resume: 631211, finish: 631210 },
  },
  6313: {
    module: 'productionBack',
    numberField: 'instoreno',
    numbering: [6313, 631301],
    formulaTables: ['frmProduceMatBackEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    approvedEditRight: 631308,
    approvalRights: { revoke: 631315, resume: 631311, finish: 631310 },
  },
  6314: {
    module: 'saleBack',
    numberField: 'instoreno',
    numbering: [6314, 631401],
    formulaTables: ['frmSaleBackEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    approvedEditRight: 631412,
    approvalRights: { revoke: 631415, resume: 631411, finish: 631410 },
  },
  6315: {
    module: 'inspectInstore',
    numberField: 'instoreno',
    numbering: [6315, 631501],
    formulaTables: ['frmInspectInstoreEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    formulaKind: 631521,
    approvedEditRight: 631512,
    approvalRights: { revoke: 0, resume: 631511, finish: 631510 },
  },
  6316: {
    module: 'otherInstore',
    numberField: 'instoreno',
    numbering: [6316, 631601],
    formulaTables: ['frmOtherInstoreEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    formulaKind: 631621,
    approvedEditRight: 631608,
    approvalRights: { revoke: 631615, resume: 631611, finish: 631610 },
  },
  6321: {
    module: 'examine',
    numberField: 'examineno',
    numbering: [6321, 632101],
    formulaTables: ['frmStorageInspectEdit.FTTable1', 'EXAMINEPRODUCTINFO.FTWriteProductExamine'],
    approvalRights: { revoke: 0, resume: 632111, finish: 632110 },
  },
  6330: {
    module: 'outNotify',
    numberField: 'scheduleno',
    formulaTables: ['frmOutStoreNotifyEdit.FTTable1', 'OutStoreNotifyProduct.ftwrtprdctInfo'],
  },
  6331: {
    module: 'saleOutstore',
    numberField: 'outstoreno',
    numbering: [6331, 633101],
    formulaTables: ['frmSaleOutStoreEdit.FTTable1', 'OutStoreProductInfo.ftwrtprdctOutStore'],
    approvedEditRight: 633107,
    approvalRights: { revoke: 633112, resume: 633111, finish: 633110 },
  },
  6332: {
    module: 'produceOutstore',
    numberField: 'outstoreno',
    numbering: [6332, 633201],
    formulaTables: ['frmProduceOutStoreEdit.FTTable1', 'OutStoreProductInfo.ftwrtprdctOutStore'],
    approvedEditRight: 633213,
    approvalRights: { revoke: 633212, resume: 633211, finish: 633210 },
  },
  6333: {
    module: 'purchaseBack',
    numberField: 'outstoreno',
    numbering: [6333, 633301],
    formulaTables: ['frmPurchaseBackEdit.FTTable1', 'OutStoreProductInfo.ftwrtprdctOutStore'],
    approvedEditRight: 633313,
    approvalRights: { revoke: 633315, resume: 633311, finish: 633310 },
  },
  6334: {
    module: 'otherOutstore',
    numberField: 'outstoreno',
    numbering: [6334, 633401],
    formulaTables: ['frmOtherOutStoreEdit.FTTable1', 'OutStoreProductInfo.ftwrtprdctOutStore'],
    approvedEditRight: 633407,
    approvalRights: { revoke: 633412, resume: 633411, finish: 633410 },
  },
  6341: {
    module: 'init',
    numberField: 'instoreno',
    numbering: [6341, 634101],
    formulaTables: ['frmProStoreInitEdit.FTTable1', 'InstoreProductInfo.ftwrtprdctInstore'],
    approvedEditRight: 634108,
    approvalRights: { revoke: 0, resume: 634111, finish: 634110 },
  },
  6351: {
    module: 'transfer',
    numberField: 'transferno',
    formulaTables: [
      'frmStorageTransferEdit.FTTable1',
      'frmStorageTransferProductEx.ftwrtprdctTrans',
    ],
    approvedEditRight: 635114,
    approvalRights: { resume: 635108, finish: 635107 },
  },
  6361: {
    module: 'check',
    numberField: 'checkno',
    numbering: [636101, 0],
    formulaTables: ['frmStorageCheckEdit.FTTable1', 'frmStorageCheckProduct.ftwrtprdctCheck'],
    approvedEditRight: 636112,
    approvalRights: { resume: 636108, finish: 636107 },
  },
  6371: { module: 'storage', numberField: 'goodscode' },
} satisfies Record<number, ModuleIdentity>

/**
 * The numbers that stand in the catalogue and no others, so `billModule(9999, …)` doesn't compile.
 * This works because the table is checked with `satisfies`; if it were declared as a
 * `Record<number, ModuleIdentity>`, this would be any number. The price is that each entry has a
 * type with just its own properties, which is why readers declare what they take out as
 * `ModuleIdentity` before they ask for optional ones. Forms get their numbers from these: 2101
 * makes 210111 for the head of its bills and 210121 for their goods. At run time nothing checks a
 * number that comes from elsewhere.
 */
export type ModuleId = keyof typeof catalogue
