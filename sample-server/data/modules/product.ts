/*
 * Defines the product module with its specifications, suppliers, parts and pictures, and the
 * look-ups by which other code takes goods from it. The upper functions make rows from the fixed
 * range of products and suppliers, while the exported ones that take products read its records
 * through rowsOf. The tables are tied together by text: the recguid of a specification is "spec-"
 * and its id, and its supplies, pictures and parts carry the same. A product repeats some values
 * of its default specification; makeRecords and summaryOf fill them in, and withProduct has to
 * keep them apart again.
 */
import { articleOf } from '../../bills/article-numbers.ts'
import { choice, field, formGroup, hidden } from '../forms/form.ts'
import { supplierPartner } from '../partners.ts'
import { productTypes } from '../product-types.ts'
import { carton, products } from '../products.ts'
import { suppliers } from '../suppliers.ts'
import { fields, names } from '../forms/vocabulary.ts'
import { pictureOf, productOf } from './goods.ts'
import { defineModule, type Records, type Row } from './module.ts'
import { same } from './imports.ts'
import { attachmentGroup } from './parts.ts'
import { dateAfter } from './sample-bills.ts'

/**
 * The forms of the product and of its specifications hold these same field objects, so changing
 * one in place would change both forms.
 */
const hsFields = fields('hscode hsname hsename hsunit addrate backrate')

/**
 * Two keys matter to other tables: supplies, pictures and parts refer to recguid, and a part taken
 * from the range points to productspecid.
 */
const specification = [
  ...hidden('int', 'productspecid', 'productid', 'sortid'),
  ...hidden('text', 'recguid', 'status', 'approvestatus', 'specapprovestatus', 'execstatus'),
  field('text', 'specNo', '规格编号', 'Spec no.', { length: 50 }),
  field('text', 'barCode', '条形码', 'Bar code', { length: 20, control_type: 51 }),
  field('text', 'goodsspec', '规格', 'Specification', { length: 100 }),
  field('text', 'color', '颜色', 'Colour', { dict_name: 'DictGoodsColor', control_string: '1' }),
  choice('goodsUnit', '单位', 'Unit', 'DictNumUnt'),
  field('decimal', 'costprice', '成本价', 'Cost', { precision: 4, group: '价格' }),
  field('decimal', 'fobprice', '外销价 (USD)', 'Sales price (USD)', {
    precision: 4,
    group: '价格',
  }),
  field('text', 'supplyername', '供应商', 'Supplier'),
  field('flag', 'isdefault', '默认规格', 'Default'),
  ...hsFields,
]

/**
 * supplyguid names the row itself, recguid the specification that is supplied.
 */
const supply = [
  ...hidden('int', 'productsupplyid', 'productid', 'supplyerid'),
  ...hidden('text', 'supplyguid', 'recguid'),
  field('text', 'supplyername', '供应商', 'Supplier', { required: true }),
  field('decimal', 'stockprice', '采购价', 'Purchase price', { precision: 4 }),
  field('date', 'stockdate', '采购日期', 'Bought on'),
]

/**
 * The guids are easily mixed up. recguid is the specification that has the part, and partsOf
 * selects by it; specguid is the recguid of the specification that the part itself is. The import
 * of parts fills specguid, sourceguid and partsspecid from the specification chosen. Without a
 * partsspecid, a part is known by its own row alone.
 */
const parts = [
  ...hidden('int', 'id', 'productid', 'partsspecid'),
  ...hidden('text', 'recguid', 'specguid', 'sourceguid'),
  field('text', 'goodscode', '产品编号', 'Product no.', { length: 50 }),
  field('text', 'specno', '规格编号', 'Spec no.', { length: 50 }),
  field('text', 'partsname', '配件名称', 'Part', { required: true }),
  field('decimal', 'partsratio', '数量', 'Quantity'),
  choice('partsunit', '单位', 'Unit', 'DictNumUnt'),
]

/**
 * Ids are built so that the two kinds of pictures don't meet: product 12 has 121 and 122 for its
 * own, and 126 for type 1 with a recguid. That holds as long as imagetype stays between 1 and 4.
 * Type 1 is the default, but not for a specification, whose picture gets isdefault '0'.
 */
const pictureRow = ({ productid }: Row, imagetype: number, recguid: string) => ({
  productimageid: Number(productid) * 10 + imagetype + (recguid ? 5 : 0),
  productid,
  recguid,
  supplyguid: '',
  imagetype,
  imagename: `${imagetype}.svg`,
  imageguid: `picture-${productid}-${imagetype}${recguid}`,
  imagesize: 900,
  imagefmt: '.svg',
  isdefault: imagetype === 1 && !recguid ? '1' : '0',
  filedate: '2024-03-05 00:00:00',
  memo: '',
  thumb: pictureOf(Number(productid)),
  image: pictureOf(Number(productid)),
  sortid: imagetype,
})

/**
 * Joins two sources: number, bar code, size, colour and sales price come from the specification in
 * the range, while unit, cost and the hs fields are taken from the row. A product that isn't in
 * the range has no rows.
 */
const specsOf = (row: Row): Row[] => {
  const product = productOf(row)
  // The first specification is the default one and has sortid 1. makeRecords copies its values to
  // the product, so both have to go on choosing the same one. The recguid must keep this form,
  // because the nested tables build it again from productspecid.
  return (product?.specs ?? []).map((spec, index) => ({
    productspecid: spec.id,
    productid: row.productid,
    sortid: index + 1,
    recguid: `spec-${spec.id}`,
    status: '0',
    approvestatus: '0',
    specapprovestatus: '0',
    execstatus: '0',
    specno: spec.code,
    barcode: spec.barCode,
    goodsspec: spec.size,
    color: spec.colour.zh,
    goodsunit: row.goodsunit,
    costprice: row.costprice,
    fobprice: spec.fobPrice,
    supplyername: suppliers.find(({ id }) => id === product?.supplierId)?.name.zh ?? '',
    isdefault: index ? '0' : '1',
    hscode: row.hscode,
    hsname: row.hsname,
    hsename: row.hsename,
    hsunit: row.hsunit,
    addrate: 13,
    backrate: 13,
    __product_image_url: row.__product_image_url,
  }))
}

/**
 * Numbers the supplies within their product: product 12 has 1200, 1201 and so on, which leaves
 * room for a hundred. The purchases lie 30 days apart, the first of them 30 days ago.
 */
const supplyOf = (row: Row): Row[] => {
  const found = productOf(row)
  // Besides the supplier of the product, those of the same area with an id below 5 deliver it too.
  // The order is that of the suppliers, so its own need not come first.
  return suppliers
    .filter(({ id, area }) => id === found?.supplierId || (area === found?.area && id < 5))
    .map((supplier, index) => ({
      productsupplyid: Number(row.productid) * 100 + index,
      productid: row.productid,
      supplyerid: supplierPartner(supplier.id)?.id,
      supplyguid: `supply-${row.productid}-${supplier.id}`,
      recguid: `spec-${row.productspecid}`,
      supplyername: supplier.name.zh,
      stockprice: row.costprice,
      stockdate: dateAfter(Date.now(), -30 * (index + 1)),
    }))
}

/** A disabled product stays in its folder, but goes into no more bills. */
export const isInUse = ({ productactive }: Row) => productactive !== '1'

/** What a product tells of one of them alone. */
const ofDefaultSpecification = ['specno', 'barcode', 'goodsspec']

/** Where goods are chosen, each specification stands for itself: what it doesn't say is told by its product. */
export function withProduct(spec: Row, product: Row): Row {
  // A field that the product lacks, such as color, isn't common, and neither are the three names
  // above. Those keep the specification's value even when it is empty; otherwise one specification
  // would show the number or bar code of another.
  const isCommon = (name: string) => name in product && !ofDefaultSpecification.includes(name)
  const common = Object.entries(product).filter(([name]) => isCommon(name))
  // A common field yields to the product when the specification has nothing in it, and 0 counts as
  // nothing. With a fobprice of 0 and a goodsunit of 'PC' over a product with 5 and 'SET', the
  // result is 5 and 'PC'.
  const own = Object.entries(spec).filter(([name, value]) => value || !isCommon(name))
  // The specification's entries come last and so win over the product's. That is how the recguid
  // in the result is the specification's and not the product's.
  return Object.fromEntries([...common, ...own])
}

/** The parts of the specification that goods are of. Those from the range say of themselves what their product does. */
export function partsOf(products: Records, { productid, specguid }: Row): Row[] {
  // Goods whose product can't be found have no parts, rather than causing an error.
  const owner = products.find(Number(productid))
  const parts = owner ? products.rowsOf('parts', owner) : []
  // The specguid asked for is that of the goods, and is compared with the recguid of the parts,
  // not with their field of the same name. The order of the spread matters as well: goodscode and
  // specno of the row are a fallback that the specification found replaces, while the name, unit
  // and ratio after it stay as the row has them.
  return parts
    .filter(({ recguid }) => recguid === specguid)
    .map(({ partsspecid, partsratio, partsunit, partsname, goodscode, specno }) => ({
      goodscode,
      specno,
      ...(partsspecid ? findSpecification(products, partsspecid) : {}),
      goodscname: partsname,
      goodsunit: partsunit,
      partsratio,
      partsspecid,
    }))
}

/**
 * Goes through the specifications of one product after another until the id fits, so a long list
 * of parts repeats that walk for each part from the range. The comparison is strict: an id given
 * as text doesn't match a number. When nothing fits, the empty result leaves the part with the
 * goodscode and specno of its row.
 */
function findSpecification(products: Records, id: unknown): Row {
  for (const product of products.all) {
    const spec = products.rowsOf('spec', product).find(({ productspecid }) => productspecid === id)
    if (spec) return withProduct(spec, product)
  }
  return {}
}

/** What is printed on the boxes, by their articles: products can number their specifications alike. */
export const barcodesOf = (products: Records) =>
  new Map(
    products.all.flatMap((row) =>
      products
        .rowsOf('spec', row)
        .map(({ specno, barcode }) => [articleOf({ goodscode: row.goodscode, specno }), barcode]),
    ),
  )

/** The one that is shown where there is room for one. */
export function mainPictureOf(products: Records, row: Row, spec?: Row): Row | undefined {
  // Without a spec, this compares with undefined, which no picture from pictureRow has as its
  // recguid, so the product's pictures are used.
  const own = products.rowsOf('image_spec', row).filter(({ recguid }) => recguid === spec?.recguid)
  const pictures = own.length ? own : products.rowsOf('image_info', row)
  // The picture made for a specification isn't marked as default, so the first one is taken there.
  // With no pictures at all the result is undefined.
  return pictures.find(({ isdefault }) => isdefault === '1') ?? pictures[0]
}

/**
 * Supplies, pictures and parts are nested in the specifications; attachments and the product's own
 * pictures lie beside them. The import takes parts from this same module, and its target 5011101
 * is also the catalog_id of the parts group, so change the two together. The names in its fields
 * map a column of the part to one of the specification chosen.
 */
export const product = defineModule(501, {
  isShared: true,
  main: formGroup(
    'product',
    { zh: '产品', en: 'Product' },
    50101,
    [
      field('text', 'goodsCode', '产品编号', 'Product no.', {
        required: true,
        data_type: 15,
        length: 30,
      }),
      ...hidden('text', '__goodsCode'),
      field('text', 'goodscname', '中文品名', 'Chinese name', { required: true }),
      field('text', 'goodsename', '英文品名', 'English name'),
      field('int', 'trademark', '品牌', 'Brand', { sys_type: 'mark', data_type: 9 }),
      choice('typeid', '产品类型', 'Product type', 'DictProductDir'),
      choice('goodsUnit', '单位', 'Unit', 'DictNumUnt', { required: true }),
      ...hsFields,
      field('decimal', 'costprice', '成本价', 'Cost', { precision: 4, group: '价格' }),
      field('decimal', 'fobprice', '外销价 (USD)', 'Sales price (USD)', {
        precision: 4,
        group: '价格',
      }),
      field('int', 'packagenum', '每箱数量', 'Pieces per carton', { group: '包装' }),
      field('weight', 'grossweight', '毛重', 'Gross weight', { group: '包装' }),
      field('weight', 'netweight', '净重', 'Net weight', { group: '包装' }),
      field('weight', 'goodsbulk', '体积', 'Volume', { group: '包装' }),
      field('text', 'outersize', '外箱尺寸', 'Carton size', { length: 50, group: '包装' }),
      field('decimal', 'outerlength', '外箱长', 'Carton length', { group: '包装' }),
      field('decimal', 'outerwidth', '外箱宽', 'Carton width', { group: '包装' }),
      field('decimal', 'outerheight', '外箱高', 'Carton height', { group: '包装' }),
      field('image', 'picture', '商标图', 'Trademark'),
      field('user', 'opcode', '开发员', 'Developer'),
      field('dateTime', 'createtime', '建档时间', 'Created on', { is_readonly: true }),
      ...hidden('int', 'productid', 'productspecid', 'schemeid'),
      ...hidden('text', 'status', 'approvestatus', 'specapprovestatus', 'productactive', 'recguid'),
      field('text', 'certificate', '认证', 'Certificates', { is_custom: true, scheme_id: 1 }),
      field('text', 'fabric', '面料', 'Fabric', { is_custom: true, scheme_id: 2 }),
      field('memo', 'remark', '备注', 'Remarks'),
    ],
    {
      overview: ['goodscname', 'goodscode', 'fobprice'],
      list: {
        card: [
          ['goodscname'],
          ['goodscode', 'fobprice'],
          ['goodsename'],
          ['goodsunit', 'packagenum'],
        ],
        columns: [
          'goodscode',
          'goodscname',
          'goodsename',
          'typeid',
          'goodsunit',
          'fobprice',
          'packagenum',
          'createtime',
        ],
      },
      structure: { catalog_id: 501, id_field_name: 'ProductID', log_kind: 50101, func_id: 50101 },
      sub: [
        formGroup('spec', { zh: '规格明细', en: 'Specifications' }, 50111, specification, {
          master: 'productid',
          styles: [0, 1, 2, 3],
          list: {
            card: [['specno'], ['goodsspec', 'color'], ['barcode'], ['fobprice', 'isdefault']],
            columns: [
              'specno',
              'goodsspec',
              'color',
              'barcode',
              'fobprice',
              'goodsunit',
              'isdefault',
            ],
          },
          customForms: [
            {
              id: 5061,
              kind: 'cust_spec',
              caption: '',
              fields: [
                ...hidden('int', 'id', 'productid', 'custid'),
                ...hidden('text', 'masterguid', 'custno', 'shortname'),
                choice('custname', '客户', 'Customer', 'DictCustFast'),
                field('text', 'custgoodsno', '客户货号', "Customer's product no.", { length: 50 }),
              ],
              path: 'product/spec-cust',
              request: { product_id: 'integer' },
              // Gives one customer's number for the product: product 12 becomes IG-4012.
              // masterguid repeats the recguid of the specification.
              rows: ({ productid, productspecid }) => [
                {
                  id: productid,
                  productid,
                  masterguid: `spec-${productspecid}`,
                  custname: 'Istafield Garden LLC',
                  custgoodsno: `IG-${Number(productid) + 4000}`,
                },
              ],
            },
          ],
          request: { spec_id: 'integer', product_id: 'integer' },
          rows: specsOf,
          idField: 'productspecid',
          fromHead: names(
            'goodsunit costprice fobprice hscode hsname hsename hsunit addrate backrate',
          ),
          structure: { catalog_id: 5005809, log_kind: 50101, func_id: 50102 },
          sub: [
            formGroup('supply', { zh: '供应商明细', en: 'Suppliers' }, 50121, supply, {
              master: 'productid',
              idField: 'productsupplyid',
              structure: { catalog_id: 50103 },
              request: { product_id: 'integer' },
              rows: supplyOf,
            }),
            formGroup('image_spec', { zh: '规格图片', en: 'Pictures' }, 0, [], {
              structure: { catalog_id: 50104, id_field_name: 'ProductImageID' },
              path: null,
              // The guid has to equal the recguid that specsOf gives, or mainPictureOf wouldn't
              // find the picture and would show the product's.
              rows: (row) => [pictureRow(row, 1, `spec-${row.productspecid}`)],
            }),
            formGroup('parts', { zh: '配件', en: 'Parts' }, 50131, parts, {
              master: 'productid',
              structure: { catalog_id: 5011101 },
              request: { product_id: 'integer' },
              // The box has no partsspecid, so partsOf doesn't look it up in the range but keeps
              // the goodscode given here. Its recguid ties it to the specification.
              rows: ({ productid, productspecid, goodscode }) => [
                {
                  id: Number(productid) * 10,
                  productid,
                  recguid: `spec-${productspecid}`,
                  goodscode: `${goodscode}-BOX`,
                  partsname: '彩盒',
                  partsratio: 1,
                  partsunit: 'PC',
                },
              ],
            }),
          ],
        }),
        attachmentGroup(501),
        formGroup('image_info', { zh: '产品图片', en: 'Pictures' }, 0, [], {
          structure: { catalog_id: 50105, id_field_name: 'ProductImageID' },
          path: null,
          // No specification is named, so these belong to the product, and the first of the two
          // becomes its default picture.
          rows: (row) => [1, 2].map((type) => pictureRow(row, type, '')),
        }),
      ],
    },
  ),
  others: [
    formGroup(
      'select',
      { zh: '选择产品', en: 'Choose products' },
      501101,
      [
        ...hidden('int', 'productspecid', 'productid'),
        ...hidden('text', 'recguid'),
        field('text', 'goodscname', '中文品名', 'Chinese name'),
        field('text', 'goodscode', '产品编号', 'Product no.'),
        field('text', 'specno', '规格编号', 'Spec no.'),
        field('text', 'goodsspec', '规格', 'Specification'),
        field('text', 'color', '颜色', 'Colour', {
          dict_name: 'DictGoodsColor',
          control_string: '1',
        }),
        field('decimal', 'fobprice', '外销价 (USD)', 'Sales price (USD)', { precision: 4 }),
      ],
      {
        styles: [0],
        list: {
          card: [['goodscname'], ['specno', 'fobprice'], ['goodsspec', 'color']],
          columns: ['specno', 'goodscname', 'goodsspec', 'color', 'fobprice'],
        },
      },
    ),
  ],
  request: { product_id: 'integer', type_kind: 'integer', is_edit: 'flag' },
  imports: [
    {
      kind: 50111,
      from: 501,
      caption: { zh: '配件', en: 'Parts' },
      target: 5011101,
      fields: {
        ...same('goodscode', 'specno'),
        partsname: 'goodscname',
        partsunit: 'goodsunit',
        partsspecid: 'productspecid',
        specguid: 'recguid',
        sourceguid: 'recguid',
      },
    },
  ],
  searchFields: ['goodscode', 'goodscname', 'goodsename', 'typeid', 'fobprice', 'createtime'],
  searchTables: { spec: ['specno', 'barcode', 'isdefault'] },
  quickFields: ['goodscode', 'goodscname', 'goodsename'],
  // Makes one record per product of the range. Some are set apart by their id to give other
  // states: 60 and 120 would have status '1', while 7, 47 and 87 would have productactive '1'. In
  // spite of its name, that value means disabled, as isInUse reads it.
  makeRecords: () =>
    products.map((source) => {
      // The first specification speaks for the product, as it is the default in specsOf. Without
      // one, the fields taken from it are undefined.
      const [spec] = source.specs
      // trademark runs from 1 to 5: id 12 gives 12 % 5 + 1 = 3. createtime goes back five days for
      // each id below the number of products, so of 100 products the one with id 98 was created
      // ten days ago.
      return {
        productid: source.id,
        goodscode: source.code,
        goodscname: source.name.zh,
        goodsename: source.name.en,
        trademark: (source.id % 5) + 1,
        typeid: `${productTypes.find(({ area }) => area === source.area)?.id}`,
        goodsunit: source.unit,
        hscode: source.hsCode,
        hsname: source.name.zh,
        hsename: source.name.en,
        hsunit: source.unit,
        addrate: 13,
        backrate: 13,
        costprice: source.costPrice,
        fobprice: source.fobPrice,
        packagenum: source.piecesPerCarton,
        grossweight: source.cartonWeight,
        netweight: source.cartonNetWeight,
        goodsbulk: carton.volume,
        outersize: `${carton.length}*${carton.width}*${carton.height}`,
        outerlength: carton.length,
        outerwidth: carton.width,
        outerheight: carton.height,
        picture: `product-${source.id}`,
        opcode: 'shixuan',
        createtime: dateAfter(Date.now(), (source.id - products.length) * 5, '09:15:00'),
        productspecid: spec?.id,
        specno: spec?.code,
        barcode: spec?.barCode,
        goodsspec: spec?.size,
        schemeid: 0,
        status: source.id % 60 === 0 ? '1' : '0',
        approvestatus: '0',
        specapprovestatus: '0',
        productactive: source.id % 40 === 7 ? '1' : '0',
        recguid: `product-${source.id}`,
        remark: '',
        __product_image_url: pictureOf(source.id),
      }
    }),
  // Tells the product anew what it repeats of its specifications, from the rows it is given.
  // Otherwise it could go on showing the number and bar code of a specification that is no longer
  // the default.
  summaryOf(rowsOf) {
    const specs = rowsOf('spec')
    // The first row marked as default counts if there are several, and the first row of all if
    // none is marked.
    const spec = specs.find(({ isdefault }) => isdefault === '1') ?? specs[0]
    // Without specifications there is nothing to repeat, and reading fields from undefined would
    // throw.
    if (!spec) return {}
    const { productid, productspecid, specno, barcode, goodsspec } = spec
    const __product_image_url = pictureOf(Number(productid))
    return { productspecid, specno, barcode, goodsspec, __product_image_url }
  },
  // Both rights follow the same flag: who may edit a product may delete it too.
  forUser: (_, mayEdit) => ({ ____can_edit: mayEdit, ____can_delete: mayEdit }),
})
