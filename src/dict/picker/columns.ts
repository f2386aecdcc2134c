export interface DictionaryColumn {
  captionKey: string
  /** In the whole row of an entry. */
  field: string
  width: number
}

const WIDTH = 200

const column = (name: string, field: string, width = WIDTH): DictionaryColumn => ({
  captionKey: `common.dict_${name}`,
  field,
  width,
})

/** The dictionaries whose entries are records and shown in a table. */
const columns: Record<string, DictionaryColumn[]> = {
  dictcustfast: [
    column('customer_code', 'code', 200),
    column('customer_name', 'name', 300),
    column('customer_short', 'shortname', 240),
  ],
  dictcustlinkerfast: [
    column('contact_name', 'name'),
    column('contact_phone', 'tel'),
    column('contact_email', 'email'),
    column('contact_position', 'position'),
  ],
  dictinputproduct: [
    column('product_code', 'code'),
    column('product_spec_code', 'specno'),
    column('product_cn_name', 'name'),
    column('product_en_name', 'ename'),
  ],
  dictinputspec: [
    column('product_spec_code', 'specno'),
    column('spec_barcode', 'barcode'),
    column('spec_goods_spec', 'goodsspec'),
    column('spec_goods_c_desc', 'goodscdesc'),
    column('spec_goods_e_desc', 'goodsedesc'),
    column('colors', 'color'),
  ],
  dictinputmaterial: [
    column('material_code', 'code'),
    column('material_cn_name', 'name'),
    column('material_en_name', 'ename'),
  ],
  dicthscode: [
    column('hs_code', 'hsno', 160),
    column('hs_cn_name', 'hsname', 240),
    column('hs_en_name', 'hsename', 240),
    column('hs_unit', 'hsunit', 60),
  ],
  dicttrademark: [column('brand_name', 'brandname', 240)],
}

/** Undefined for the other dictionaries: a plain list of captions serves them. */
export function dictionaryColumns(dictionaryName: string): DictionaryColumn[] | undefined {
  return columns[dictionaryName.toLowerCase()]
}
