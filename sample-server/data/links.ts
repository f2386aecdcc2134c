/** What the forms of contracts show of other modules: their records that have the same value in a column. */
export const links = [
  {
    id: 1,
    moduleId: 1700,
    caption: '客户的合同',
    argument: 'CustID',
    column: 'custid',
    fields: ['contractno', 'signdate', 'contractmoney', 'moneykindid'],
  },
  {
    id: 2,
    moduleId: 1600,
    caption: '客户的报价',
    argument: 'CustID',
    column: 'custid',
    fields: ['quotedno', 'quoteddate', 'fctotalmoney', 'moneykindid'],
  },
  {
    id: 3,
    moduleId: 501,
    caption: '产品档案',
    argument: 'goodsCode',
    column: 'goodscode',
    fields: ['goodscode', 'goodscname', 'fobprice', 'packagenum'],
  },
]

/** As a form has them. */
export const linksTo = (modules: number[]) =>
  links
    .filter(({ moduleId }) => modules.includes(moduleId))
    .map(({ id, caption, argument }) => ({
      id,
      kind_id: 10 + id,
      caption,
      link_caption: caption,
      arguments: [argument],
    }))
