/*
 * Runs the tree of product folders against a sample server, with a session that is signed in
 * before the first test. Server, session and preferences are shared by the tests, so a disturbed
 * path stays disturbed until it is called again without a failure, and the list of requests is
 * emptied before they are counted. Most tests open a tree, look up its nodes by name and then
 * check what is chosen, what is shown and what was asked for.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { preferences } from '@/platform/preferences'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import {
  getProductTypeOfProduct,
  ProductTypeTree,
  type ProductTypeNode,
  type ProductTypeTreeOptions,
} from './product-type-tree'

const server = await connectSampleServer()

await startSignedInSession(await login('demo123', 'demo'))

const namesOf = (nodes: ProductTypeNode[]) => nodes.map(({ type }) => type.typeName)

/**
 * In the default mode, without stacking, start has already loaded the first root when this
 * returns.
 */
async function openTree(options: ProductTypeTreeOptions = {}) {
  const tree = new ProductTypeTree(options)
  await tree.start()
  return tree
}

/**
 * Looks through the loaded nodes only, those of one level before their children. A folder has to
 * be opened before anything in it can be found; otherwise this throws the name.
 */
function find(tree: ProductTypeTree, name: string) {
  const search = (nodes: ProductTypeNode[]): ProductTypeNode | undefined =>
    nodes.find(({ type }) => type.typeName === name) ??
    nodes.map(({ children }) => search(children)).find(Boolean)
  const node = search(tree.roots)
  if (!node) throw new Error(name)
  return node
}

it('loads a folder once, when it is first opened', async () => {
  const tree = await openTree()
  expect(namesOf(tree.roots)).toEqual([
    'file.company_directory',
    'file.self_created_directory',
    'file.shared_directory',
  ])
  expect(namesOf(tree.roots[0]?.children ?? [])).toEqual(['厨房用品', '园艺用品'])
  // Drops the request that start made for the first root, so that only those for the kitchen
  // folder count.
  server.requests.length = 0
  const kitchen = find(tree, '厨房用品')
  // Opens, closes and opens again. The second opening must do with the children that are there.
  await tree.toggle(kitchen)
  await tree.toggle(kitchen)
  await tree.toggle(kitchen)
  expect(namesOf(kitchen.children)).toEqual(['锅具', '刀具'])
  // The list has to match in length, which proves the single request; fields that are not named
  // here may differ.
  expect(server.requests.map(({ body }) => body)).toMatchObject([
    { module_id: 501, product_type_id: 1, owner_type: '0', is_share: '0', is_custom: 0 },
  ])
})

it('tells whose a shared folder is, and asks again after a failure', async () => {
  const tree = await openTree()
  const shared = find(tree, 'file.shared_directory')
  // One failure is in the status, the other in the error code of an answer that arrived. Both must
  // reject and leave the folder closed, so that the next attempt loads it.
  for (const failure of [{ status: 500 }, { body: '{"err_code":3,"result":null}' }]) {
    server.disturb('product/type', failure)
    await expect(tree.open(shared)).rejects.toThrow()
    expect(tree.isOpen(shared)).toBe(false)
  }
  server.disturb('product/type')
  await tree.open(shared)
  expect(namesOf(shared.children)).toEqual(['圣诞礼品(林悦)'])
})

it('opens a root that holds others in place of choosing it', async () => {
  const tree = await openTree({ mode: 'smAll' })
  // In this mode start opens no folder and falls back on the root of the latest products.
  expect(tree.selected?.type.typeKind).toBe('tkRecently')
  // Answers false because the root was opened, not chosen. This also loads the folder that is
  // chosen next.
  expect(await tree.choose(find(tree, 'file.company_directory'))).toBe(false)
  expect(tree.selected?.type.typeKind).toBe('tkRecently')
  expect(await tree.choose(find(tree, '园艺用品'))).toBe(true)
  expect(await tree.choose(find(tree, 'product.trash_can'))).toBe(true)
  expect(tree.selected?.type.typeKind).toBe('tkGarbage')
})

it('never takes whoever has gone elsewhere to the folder that comes late', async () => {
  const tree = await openTree({ mode: 'smAll', stacked: true })
  server.requests.length = 0
  const answer = server.hold('product/type')
  const slow = tree.choose(find(tree, 'file.company_directory'))
  // The first request must be under way before the user turns elsewhere, or nothing would come
  // late.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1))
  // Lets the next request through while the first one still waits for its answer.
  server.disturb('product/type')
  await tree.choose(find(tree, 'file.self_created_directory'))
  answer()
  await slow
  // The late folders are loaded, but open sees that another node is wanted by now and leaves the
  // level alone.
  expect(namesOf(tree.path)).toEqual(['file.self_created_directory'])
})

it('takes no root for a folder, though it holds nothing', async () => {
  server.disturb('product/type', { body: '{"err_code":0,"result":[]}' })
  const tree = await openTree({ mode: 'smTask' })
  server.disturb('product/type')
  const root = find(tree, 'product.task_box')
  // Start has opened the empty root and shown the same message already. Clearing it proves that
  // choosing shows it again.
  overlay.content = undefined
  expect(await tree.choose(root)).toBe(false)
  // This mode has no root of the latest products that chooseNone could fall back on.
  expect(tree.selected).toBeUndefined()
  expect(overlay.content).toMatchObject({ text: 'common.empty_data' })
})

it('offers nothing but the folders of a customer, and all of his products at once', async () => {
  const customer = { id: 12, name: 'Ferova' }
  const tree = await openTree({ mode: 'smAll', stacked: true, customer })
  expect(namesOf(tree.roots)).toEqual(['product.customer_directory(Ferova)'])
  expect(namesOf(tree.path)).toEqual(namesOf(tree.roots))
  expect(await tree.choose(find(tree, '进口商'))).toBe(true)
  // A folder is chosen by now, so start opens its parent, which is the customer's root again.
  await tree.start()
  expect(namesOf(tree.path)).toEqual(namesOf(tree.roots))
  // The customer's root can be chosen although it holds folders, unlike the company's above.
  expect(await tree.choose(find(tree, 'product.customer_directory(Ferova)'))).toBe(true)
})

it('starts with the default that the user has made', async () => {
  const options = { stacked: true, preferenceKey: 'type of products' }
  const tree = await openTree(options)
  await tree.open(find(tree, 'file.self_created_directory'))
  const own = find(tree, '广交会样品')
  expect(tree.canBeDefault(own)).toBe(true)
  // The next choice becomes the default as well, and ends this state.
  tree.customising = true
  await tree.choose(own)
  expect(tree.customising).toBe(false)

  // The list begins with it also where the folders can't be loaded, and shows it among them later.
  server.disturb('product/type', { status: 500 })
  const next = await openTree(options)
  expect(namesOf(next.path)).toEqual(['file.self_created_directory'])
  // Compares by content, since this node was built from the stored text and not from an answer.
  expect(next.selected?.type).toEqual(own.type)
  // Only restoring the default swallows a failure. With a choice made, start opens its parent
  // directly and passes the error on.
  await expect(next.start()).rejects.toThrow()
  server.disturb('product/type')
  await next.start()
  // Compares by identity: the node from the stored text has been replaced by the loaded one.
  expect(next.path[0]?.children).toContain(next.selected)

  // A panel that opens again shows what was chosen since, and the default stays.
  next.showLevel()
  await next.open(find(next, 'file.company_directory'))
  await next.choose(find(next, '园艺用品'))
  next.showLevel()
  await next.start()
  expect(namesOf(next.path)).toEqual(['file.company_directory'])
  expect(next.selected?.type.typeName).toBe('园艺用品')
  expect(next.defaultNode?.type.typeName).toBe('广交会样品')

  // Whoever is quicker than the server keeps what he has chosen.
  server.requests.length = 0
  const answer = server.hold('product/type')
  const quick = new ProductTypeTree({ ...options, mode: 'smAll' })
  const starting = quick.start()
  // Waits until restoring the default has sent its request, so that the choice falls between
  // request and answer.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1))
  const latest = quick.roots.find(({ type }) => type.typeKind === 'tkRecently')
  if (latest) await quick.choose(latest)
  answer()
  await starting
  // findStored still notes the default, but hands back no node to select once something is chosen.
  expect(quick.selected).toBe(latest)
  expect(quick.defaultNode?.type.typeName).toBe('广交会样品')

  // A text that can't be read counts as no default, and a stacked tree then stays at its first
  // level.
  await preferences.set(options.preferenceKey, 'broken')
  expect((await openTree(options)).path).toEqual([])
})

it('tells where a product is filed', async () => {
  expect(await getProductTypeOfProduct(1)).toMatchObject({
    typeName: '厨房用品',
    autoNumPowerId: 1,
    hasChild: true,
  })
  // An error code in the answer means that the server does not tell, which gives undefined; a
  // failed status is thrown on to the caller.
  server.disturb('product/get-product-type', { body: '{"err_code":1}' })
  expect(await getProductTypeOfProduct(1)).toBeUndefined()
  server.disturb('product/get-product-type', { status: 500 })
  await expect(getProductTypeOfProduct(1)).rejects.toThrow()
})
