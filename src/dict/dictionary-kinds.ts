import { moduleIds } from '@/core/module-ids'

export type DictionaryTree = 'users' | 'productTypes'

/** What is special about a single dictionary. */
interface DictionaryKind {
  /** The module whose records it lists. */
  moduleId?: number
  /** Its entries are records, and shown in a table. */
  columns?: readonly DictionaryColumn[]
  /** The column of it in a table of other records. */
  width?: number
  /** It is chosen from in a tree of its own. */
  tree?: DictionaryTree
  /** Who searches its entries, whatever its definition says. */
  searchedBy?: 'app' | 'server'
  /** Records always keep its keys, also where the server searches it. */
  keepsKeys?: boolean
  /** Where a search by the server answers key and caption, if not under "id" and "name". */
  searchColumns?: readonly [key: string, caption: string]
  /** In which columns the app searches besides the captions. */
  searchedColumns?: readonly string[]
  /** The one among them whose Chinese text is also found by its spelling. */
  speltColumn?: string
  /** Its captions begin with codes: "CN|China". */
  hasCodes?: boolean
  /** Its captions are no terms of the company's own: they are read in the language in use. */
  isOfSystem?: boolean
  /** Records may have its keys in other letters: many databases take "boss" for "BOSS". */
  ignoresCase?: boolean
}

interface DictionaryColumn {
  captionKey: string
  /** In the whole row of an entry. */
  field: string
  width: number
}

const column = (captionKey: string, field: string, width = 200): DictionaryColumn => ({
  captionKey,
  field,
  width,
})

const narrow = { width: 100 }

const { customer, product } = moduleIds

/** By the name in lower case. */
const kinds: Record<string, DictionaryKind> = {
  dictuser: { ...narrow, tree: 'users', ignoresCase: true },
  dictproductdir: { tree: 'productTypes' },
  dictorganize: { width: 150 },
  dictcustopcodesfast: { width: 150, searchColumns: ['opcode', 'opname'] },

  dictcustfast: {
    moduleId: customer,
    width: 250,
    columns: [
      column('common.dict_customer_code', 'code'),
      column('common.dict_customer_name', 'name', 300),
      column('common.dict_customer_short', 'shortname', 240),
    ],
  },
  dictcustlinkerfast: {
    moduleId: customer,
    width: 150,
    columns: [
      column('common.dict_contact_name', 'name', 160),
      column('common.dict_contact_phone', 'tel', 160),
      column('common.dict_contact_email', 'email', 300),
      column('common.dict_contact_position', 'position', 160),
    ],
  },
  dictinputproduct: {
    moduleId: product,
    searchColumns: ['id', 'code'],
    columns: [
      column('common.dict_product_code', 'code'),
      column('common.dict_product_spec_code', 'specno'),
      column('common.dict_product_cn_name', 'name'),
      column('common.dict_product_en_name', 'ename'),
    ],
  },
  selectinputproduct: { searchColumns: ['id', 'code'] },
  dictinputspec: {
    searchedBy: 'server',
    searchColumns: ['productspecid', 'specno'],
    columns: [
      column('common.dict_product_spec_code', 'specno'),
      column('common.dict_spec_barcode', 'barcode'),
      column('common.dict_spec_goods_spec', 'goodsspec'),
      column('common.dict_spec_goods_c_desc', 'goodscdesc'),
      column('common.dict_spec_goods_e_desc', 'goodsedesc'),
      column('common.dict_colors', 'color'),
    ],
  },
  dictinputmaterial: {
    moduleId: product,
    searchColumns: ['id', 'code'],
    columns: [
      column('common.dict_material_code', 'code'),
      column('common.dict_material_cn_name', 'name'),
      column('common.dict_material_en_name', 'ename'),
    ],
  },
  dicthscode: {
    searchedColumns: ['hsno', 'hsname', 'hsename'],
    speltColumn: 'hsname',
    columns: [
      column('common.dict_hs_code', 'hsno', 220),
      column('common.dict_hs_cn_name', 'hsname', 220),
      column('common.dict_hs_en_name', 'hsename', 220),
      column('common.dict_hs_unit', 'hsunit', 100),
    ],
  },
  dict_location: { keepsKeys: true },
  // Brands are few enough to be held.
  dicttrademark: {
    searchedBy: 'app',
    columns: [column('common.dict_brand_name', 'brandname', 240)],
  },

  dictboolean: { isOfSystem: true },
  dictcountry: { ...narrow, hasCodes: true, isOfSystem: true },
  dicthaven: { hasCodes: true, isOfSystem: true },
  dictcompany: narrow,
  dictcompanyex: narrow,
  dictcurrency: narrow,
  dictsettlemode: narrow,
  dictbatchmode: narrow,
  dicttransshipment: narrow,
  dictbank: narrow,
  // A company can have several accounts with one bank.
  dictbankacco: {
    ...narrow,
    searchedColumns: ['bankacco'],
    columns: [
      column('common.dict_bank_name', 'bankname'),
      column('common.dict_bank_account', 'bankacco'),
    ],
  },
  dictpriceterm: narrow,
  dictstartplace: narrow,
  dictpaymode: narrow,
  dictbillsettlepayinstatus: narrow,
  dictapprovestatus: narrow,
  dictexecstatus: narrow,
}

const usual: DictionaryKind = {}

/** In any letter case. */
export function dictionaryKind(dictionaryName: string) {
  return kinds[dictionaryName.toLowerCase()] ?? usual
}
