import { currentSession } from '@/core/session'
import { listMaps } from '@/core/json'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { RequestError } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { showInfoToast } from '@/ui/overlay'
import { ChoiceTree } from '@/ui/filter-bar/choice-tree'
import {
  makeRoot,
  parseCustomerTypeRow,
  parseProductTypeRow,
  parseQueryBoxRow,
  parseStoredProductType,
  productTypeToMap,
  type ProductType,
  type TypeKind,
} from './product-type'

/** `smAll`: everything that a list of products can show; `smOrdinary`: the folders; `smTask`: the task boxes. */
type ProductSelectMode = 'smAll' | 'smOrdinary' | 'smTask'

export interface ProductTypeTreeOptions {
  mode?: ProductSelectMode
  moduleId?: number
  /** Shows only the folders of this customer. */
  customer?: { id: number; name: string }
  /** Boxes that the user may not see or the company does not use. */
  withoutKinds?: readonly TypeKind[]
  /** Tells whose types are asked for; otherwise those that the signed-in user sees. */
  operatorCode?: () => string | undefined
  /** One level at a time, with the way up above it. */
  stacked?: boolean
  /** Where the preferences keep the default choice; without one the user makes none. */
  preferenceKey?: string
}

export interface ProductTypeNode {
  type: ProductType
  parent: ProductTypeNode | undefined
  children: ProductTypeNode[]
}

/** Where the values of a request differ from those for the company's types. */
const requestValues: Partial<Record<TypeKind, object>> = {
  tkOwner: { owner_type: '1' },
  tkShare: { owner_type: '1', is_share: '1' },
  tkCustomer: { owner_type: '2' },
  tkTask: { owner_type: '3' },
  tkQuery: { is_custom: 1 },
}

/** Boxes that can be the default themselves, and folders whose first level can. */
const defaultBoxes = ['tkRecently', 'tkShop', 'tkGarbage', 'tkRecycle']
const defaultFolders = ['tkCompany', 'tkOwner']

/** The folders of products, loaded level by level, and the chosen one. */
export class ProductTypeTree extends ChoiceTree<ProductTypeNode> {
  selected: ProductTypeNode | undefined
  defaultNode: ProductTypeNode | undefined
  /** The one whose level a stacked tree shows. */
  current: ProductTypeNode | undefined
  /** What the user has asked for last: it may still be on its way. */
  private wanted: ProductTypeNode | undefined

  constructor(readonly options: ProductTypeTreeOptions = {}) {
    super(
      makeRoots(options).map((type) => toNode(type)),
      options.preferenceKey,
    )
  }

  /** The level that a stacked tree shows. */
  override get shownRows() {
    if (!this.options.stacked) return super.shownRows
    const level = this.current ? this.current.children : this.roots
    return level.map((node) => ({ node, depth: 0 }))
  }

  /** From the top down to the one whose level is shown. */
  get path(): ProductTypeNode[] {
    const path: ProductTypeNode[] = []
    for (let node = this.current; node; node = node.parent) path.unshift(node)
    return path
  }

  /** Opens what the user wants to see first: what he chose last, else the customer's folders, his default or the company's. */
  async start() {
    const { customer, mode, stacked } = this.options
    const [first] = this.roots
    if (customer && first && !this.selected?.parent) return this.open(first)
    if (this.selected?.parent) return this.open(this.selected.parent)
    if (this.selected) return this.showLevel()
    await this.restoreDefault()
    if (!this.selected && mode !== 'smAll' && !stacked && first) await this.open(first)
    if (!this.selected) this.chooseNone()
  }

  /** Without a choice a list of products shows the latest, or all of the customer's. */
  chooseNone() {
    const kind = this.options.customer ? 'tkCustomer' : 'tkRecently'
    this.selected = this.roots.find(({ type }) => type.typeKind === kind)
  }

  override async open(node: ProductTypeNode) {
    this.wanted = node
    await super.open(node)
    // Meanwhile the user may have gone elsewhere, and the folders may be those of somebody else.
    if (this.wanted !== node || !this.roots.includes(rootOf(node))) return
    if (this.options.stacked) this.current = node
    if (!node.children.length) showInfoToast(translateKey('common.empty_data'))
  }

  /** Leaves the folders that were shown: from now on others are asked for. */
  startOver() {
    const kinds = this.roots.map(({ type }) => type.typeKind)
    const types = makeRoots(this.options).filter(({ typeKind }) => kinds.includes(typeKind))
    const roots = types.map((type) => toNode(type))
    this.roots.splice(0, Infinity, ...roots)
    this.current = undefined
    this.recognise(this.roots)
    this.chooseNone()
  }

  leaveOut(kinds: readonly TypeKind[]) {
    const kept = this.roots.filter(({ type }) => !kinds.includes(type.typeKind))
    this.roots.splice(0, Infinity, ...kept)
  }

  /** Back to a level further up; without a node to the first one. */
  showLevel(node?: ProductTypeNode) {
    this.wanted = node
    if (this.options.stacked) this.current = node
  }

  override toggle(node: ProductTypeNode) {
    return this.options.stacked ? this.open(node) : super.toggle(node)
  }

  /**
   * A root that only holds others opens; that of a customer stands for all of his products. An empty one can be looked
   * into, and is no folder that something could be put into.
   */
  override async choose(node: ProductTypeNode) {
    const { level, hasChild, typeKind } = node.type
    const holdsOnly = hasChild || this.options.mode !== 'smAll'
    if (level === 0 && holdsOnly && typeKind !== 'tkCustomer') {
      await (hasChild ? this.toggle(node) : this.open(node))
      return false
    }
    return super.choose(node)
  }

  override canBeDefault({ type: { typeKind, level } }: ProductTypeNode) {
    return level === 0
      ? defaultBoxes.includes(typeKind)
      : level === 1 && defaultFolders.includes(typeKind)
  }

  protected select(node: ProductTypeNode) {
    this.wanted = node
    this.selected = node
  }

  protected markDefault(node: ProductTypeNode) {
    this.defaultNode = node
  }

  protected toStored({ type }: ProductTypeNode) {
    return JSON.stringify(productTypeToMap(type))
  }

  protected async findStored(text: string) {
    const stored = parseStoredProductType(text)
    const root = this.roots.find(({ type }) => type.typeKind === stored?.typeKind)
    if (!stored?.level || !root) return root
    let node: ProductTypeNode | undefined
    try {
      await this.open(root)
      node = root.children.find(({ type }) => isSameType(type, stored))
    } catch (error) {
      // Lists begin with it all the same, and the user can choose another one.
      debugLog('findStored: ', error)
      this.showLevel(root)
      node = toNode(stored, root)
    }
    this.defaultNode ??= node
    // Whoever has chosen one meanwhile keeps that.
    return this.selected ? undefined : node
  }

  protected override async loadBelow(node: ProductTypeNode) {
    if (!node.type.hasChild) return
    const types = await this.fetchTypes(node.type)
    node.children = types.map((type) => toNode(type, node))
    node.type.hasChild = types.length > 0
    this.recognise(node.children)
  }

  /** What was chosen may have been known before the server told of it. */
  private recognise(nodes: readonly ProductTypeNode[]) {
    const find = (known: ProductTypeNode | undefined) =>
      nodes.find(({ type }) => known && isSameType(type, known.type)) ?? known
    this.selected = find(this.selected)
    this.defaultNode = find(this.defaultNode)
  }

  private async fetchTypes({ productTypeId, typeKind, level }: ProductType) {
    const { moduleId = moduleIds.product, customer, operatorCode } = this.options
    const data = {
      module_id: moduleId,
      product_type_id: productTypeId,
      is_custom: 0,
      is_share: '0',
      owner_type: '0',
      ...requestValues[typeKind],
      cust_id: customer?.id ?? 0,
      op_code: operatorCode?.() ?? null,
    }
    const place = { typeKind, level: level + 1 }
    if (typeKind === 'tkCustomer' && level === 0) {
      const answer = await currentSession().loadData('product/type', { data })
      return [
        ...listMaps(answer?.product_type).map((row) => parseProductTypeRow(row, place)),
        ...listMaps(answer?.cust_type).map((row) => parseCustomerTypeRow(row, place.level)),
      ]
    }
    const parse = typeKind === 'tkQuery' ? parseQueryBoxRow : parseProductTypeRow
    const rows = await currentSession().loadDataList('product/type', { data })
    return rows.map((row) => parse(row, place))
  }
}

function makeRoots({
  mode = 'smOrdinary',
  moduleId = moduleIds.product,
  customer,
  withoutKinds = [],
}: ProductTypeTreeOptions) {
  const folder = { hasChild: true }
  if (customer) {
    const name = `${translateKey('product.customer_directory')}(${customer.name})`
    return [makeRoot('tkCustomer', name, folder)]
  }
  const tasks = makeRoot('tkTask', translateKey('product.task_box'), folder)
  if (mode === 'smTask') return [tasks]
  const folders = [
    makeRoot('tkCompany', translateKey('file.company_directory'), folder),
    makeRoot('tkOwner', translateKey('file.self_created_directory'), folder),
    makeRoot('tkShare', translateKey('file.shared_directory'), folder),
  ]
  if (mode === 'smOrdinary' || moduleId !== moduleIds.product) return folders
  const roots = [
    makeRoot('tkRecently', translateKey('product.recent_products')),
    ...folders,
    makeRoot('tkShop', translateKey('product.shopping_box')),
    tasks,
    makeRoot('tkGarbage', translateKey('product.trash_can')),
    makeRoot('tkRecycle', translateKey('product.recycle_bin')),
    makeRoot('tkQuery', translateKey('product.custom_box'), folder),
    makeRoot('tkAudit', translateKey('product.pending_box')),
  ]
  return roots.filter(({ typeKind }) => !withoutKinds.includes(typeKind))
}

const isSameType = (one: ProductType, other: ProductType) =>
  one.typeKind === other.typeKind && one.productTypeId === other.productTypeId

const rootOf = (node: ProductTypeNode): ProductTypeNode =>
  node.parent ? rootOf(node.parent) : node

function toNode(type: ProductType, parent?: ProductTypeNode): ProductTypeNode {
  return { type, parent, children: [] }
}

/** The folder that the product is filed in; undefined when the server does not tell. Without an answer it fails. */
export async function getProductTypeOfProduct(productId: number) {
  if (productId < 1) return undefined
  try {
    const row = await currentSession().loadData('product/get-product-type', {
      data: { product_id: productId },
    })
    return row && parseProductTypeRow(row, { typeKind: 'tkCompany', level: Number(row.level ?? 0) })
  } catch (error) {
    if (!(error instanceof RequestError) || error.mayHaveArrived) throw error
    debugLog('getProductTypeOfProduct: ', error)
    return undefined
  }
}
