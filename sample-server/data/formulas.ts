const head = '{frmContractEdit.FTTable1}'
const goods = '{ContractProductInfo.FTWriteProduct1}'

/** The formulas of sales contracts by the fields that they fill. */
const saleFormulas = {
  [`${goods}.[amount]`]: `${goods}.[goodsnum] * ${goods}.[price]`,
  [`${goods}.[piecenum]`]: `// the last carton may be half empty\r
IIF(${goods}.[packagenum] = 0, 0, CEILING(${goods}.[goodsnum] / ${goods}.[packagenum]))`,
  [`${head}.[contractmoney]`]: `SUM(${goods}.[amount])`,
  // A currency counts as what one unit of it is worth.
  [`${head}.[exchangerate]`]: `${head}.[moneykindid]`,
}

/** As the wire has them. The kind is that of the page that a formula is for. */
export const formulas = Object.entries(saleFormulas).map(([target, expression], index) => {
  const [form_name, table_name, field_name] = target.match(/\w+/g) ?? []
  const page = { module_id: 1700, kind_id: 170001 }
  return { id: index + 1, ...page, form_name, table_name, field_name, expression }
})
