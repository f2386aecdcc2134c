import { formatText, localizeServerText } from '@/core/translations'
import { isTrue, parseJsonMap, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'

/** What a type belongs to; all below a root carry its kind. Stored as the place in this list. */
const typeKinds = [
  'tkRecently',
  'tkCompany',
  'tkOwner',
  'tkShare',
  'tkCustomer',
  'tkShop',
  'tkTask',
  'tkAudit',
  'tkGarbage',
  'tkRecycle',
  'tkQuery',
  'tkCustomerType',
] as const
export type TypeKind = (typeof typeKinds)[number]

/** A folder that products are filed in. */
export interface ProductType {
  productTypeId: number
  parentId: number
  typeName: string
  typeKind: TypeKind
  createOpCode: string
  ownerCustId: number
  ownerOpCode: string
  sortId: number
  hasChild: boolean
  /** 0 for a root. */
  level: number
  /** Which fields its products have. */
  schemeId: number
  /** How its products are numbered; 0: like all others. */
  autoNumPowerId: number
  /** Whether the user may put new products into one that is shared with him. */
  canInsert: boolean
}

type Place = Pick<ProductType, 'typeKind' | 'level'>

const makeType = (place: Place, typeName: string): ProductType => ({
  productTypeId: 0,
  parentId: 0,
  typeName,
  createOpCode: '',
  ownerCustId: 0,
  ownerOpCode: '',
  sortId: 0,
  hasChild: false,
  schemeId: 0,
  autoNumPowerId: 0,
  canInsert: false,
  ...place,
})

const ROOT = -2

export function makeRoot(typeKind: TypeKind, typeName: string, { hasChild = false } = {}) {
  return { ...makeType({ typeKind, level: 0 }, typeName), parentId: ROOT, hasChild }
}

/** Another user's type that is shared with this one shows whose it is. */
export function parseProductTypeRow(row: JsonMap, place: Place): ProductType {
  const ownerOpCode = textOf(row.owneropcode)
  const isForeign =
    isTrue(row.isshare) && !equalsIgnoringCase(ownerOpCode, currentSession().userName)
  const name = textOf(row.typename)
  return {
    ...makeType(place, isForeign ? formatText('%s(%s)', name, textOf(row.ownername)) : name),
    productTypeId: Number(row.producttypeid ?? 0),
    parentId: Number(row.parentid ?? 0),
    createOpCode: textOf(row.createopcode),
    ownerCustId: Number(row.ownercust ?? 0),
    ownerOpCode,
    sortId: Number(row.sortid ?? 0),
    hasChild: Number(row.childcount ?? 0) > 0,
    schemeId: Number(row.schemeid ?? 0),
    autoNumPowerId: Number(row.autonumpowerid ?? 0),
    canInsert: isTrue(row.caninsert),
  }
}

/** A box of the user's own searches. */
export function parseQueryBoxRow(row: JsonMap, place: Place): ProductType {
  return {
    ...makeType(place, textOf(row.box_name)),
    productTypeId: Number(row.box_id ?? 0),
    parentId: Number(row.parent_id ?? 0),
    createOpCode: textOf(row.op_code),
    ownerCustId: Number(row.cust_id ?? 0),
    ownerOpCode: textOf(row.op_code),
    sortId: Number(row.sort_id ?? 0),
    hasChild: isTrue(row.has_child),
  }
}

export function parseCustomerTypeRow(row: JsonMap, level: number): ProductType {
  const name = localizeServerText(textOf(row.typename))
  return {
    ...makeType({ typeKind: 'tkCustomerType', level }, name),
    productTypeId: Number(row.id ?? 0),
  }
}

/** What the preferences keep of a type. */
export function productTypeToMap({ typeKind, ...type }: ProductType): JsonMap {
  return { ...type, typeKind: typeKinds.indexOf(typeKind) }
}

/** Undefined for a text that is no stored type. */
export function parseStoredProductType(text: string): ProductType | undefined {
  const map = parseJsonMap(text)
  if (!map) return undefined
  const typeKind = typeKinds[Number(map.typeKind ?? 0)] ?? 'tkRecently'
  return {
    ...makeType({ typeKind, level: Number(map.level ?? 0) }, textOf(map.typeName)),
    productTypeId: Number(map.productTypeId ?? 0),
    parentId: Number(map.parentId ?? 0),
    createOpCode: textOf(map.createOpCode),
    ownerCustId: Number(map.ownerCustId ?? 0),
    ownerOpCode: textOf(map.ownerOpCode),
    sortId: Number(map.sortId ?? 0),
    hasChild: map.hasChild === true,
    schemeId: Number(map.schemeId ?? 0),
    autoNumPowerId: Number(map.autoNumPowerId ?? 0),
    canInsert: map.canInsert === true,
  }
}
