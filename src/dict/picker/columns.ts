/**
 * Decides which dictionaries are shown as a table and how wide their columns are. A fixed record
 * maps a dictionary's name in lower case to its columns, and a name that is missing there gives
 * undefined. That result can go straight into the sum of the least width, which takes undefined
 * for no columns.
 */
interface DictionaryColumn {
  captionKey: string
  /** In the whole row of an entry. */
  field: string
  width: number
}

/**
 * Serves the columns that name no width of their own.
 */
const WIDTH = 200

const column = (captionKey: string, field: string, width = WIDTH): DictionaryColumn => ({
  captionKey,
  field,
  width,
})

/** The dictionaries whose entries are records and shown in a table. */
const columns: Record<string, DictionaryColumn[]> = {
  dictcustfast: [
    column('common.dict_customer_code', 'code'),
    column('common.dict_customer_name', 'name', 300),
    column('common.dict_customer_short', 'shortname', 240),
  ],
  dictcustlinkerfast: [
    column('common.dict_contact_name', 'name', 160),
    column('common.dict_contact_phone', 'tel', 160),
    column('common.dict_contact_email', 'email', 300),
    column('common.dict_contact_position', 'position', 160),
  ],
  dictinputproduct: [
    column('common.dict_product_code', 'code'),
    column('common.dict_product_spec_code', 'specno'),
    column('common.dict_product_cn_name', 'name'),
    column('common.dict_product_en_name', 'ename'),
  ],
  dictinputspec: [
    column('common.dict_product_spec_code', 'specno'),
    column('common.dict_spec_barcode', 'barcode'),
    column('common.dict_spec_goods_spec', 'goodsspec'),
    column('common.dict_spec_goods_c_desc', 'goodscdesc'),
    column('common.dict_spec_goods_e_desc', 'goodsedesc'),
    column('common.dict_colors', 'color'),
  ],
  dictinputmaterial: [
    column('common.dict_material_code', 'code'),
    column('common.dict_material_cn_name', 'name'),
    column('common.dict_material_en_name', 'ename'),
  ],
  dicthscode: [
    column('common.dict_hs_code', 'hsno', 220),
    column('common.dict_hs_cn_name', 'hsname', 220),
    column('common.dict_hs_en_name', 'hsename', 220),
    column('common.dict_hs_unit', 'hsunit', 100),
  ],
  dicttrademark: [column('common.dict_brand_name', 'brandname', 240)],
}

/** Undefined for the other dictionaries: a plain list of captions serves them. */
export function dictionaryColumns(dictionaryName: string): DictionaryColumn[] | undefined {
  // The keys of the record must stay in lower case, or they are not found: "DictHsCode" is looked
  // up as "dicthscode".
  return columns[dictionaryName.toLowerCase()]
}

/** Narrower than this, a table is moved sideways. */
export function leastTableWidth(shown: readonly DictionaryColumn[] = []) {
  // A column may shrink to 36% of its width, though not below 56, and takes 12 more; 20 are there
  // from the start. For dicthscode that is 3 × (79.2 + 12) + (56 + 12) + 20 = 361.6, as the unit's
  // 100 would shrink to 36.
  return shown.reduce((sum, { width }) => sum + Math.max(width * 0.36, 56) + 12, 20)
}
