/*
 * Checks against a sample server how a box becomes a query, how the server's flat rows become a
 * tree, and how mail counts get into it. The session set at the top serves the whole file, while
 * single tests delay or replace the server's answers by request path. Two tests change the owner
 * or start a second load while an answer is under way, since what was asked for one state must not
 * overwrite a later one.
 */
import { expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { buildBoxQuery } from './box-query'
import { MailBoxNode } from './mail-box-node'
import { distributeBoxCounts, MailBoxes } from './mail-boxes'

const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))

/**
 * Id 7 and group 3 differ, so a query shows which of them it took: type 12 sends 7, while type 99
 * has no number among the known kinds and falls back to 3.
 */
const box = (box_type: number, box_value = 0, more = {}) =>
  new MailBoxNode({ box_id: 7, box_name: '', box_type, box_value, group_id: 3, ...more })
/**
 * Its own type 0 gives way to the 17 of its parent, so the query names it by cust_box_id 9 and
 * contact 5.
 */
const within = new MailBoxNode({ box_id: 9, box_type: 0, contact_id: 5 }, box(17))
const ofCustomer = { customer_id: 12, op_code: 'demo' }
const own = { customer_id: null, op_code: 'demo' }

it.each([
  [undefined, own, { group_id: null, op_code: 'demo', customer_id: null }],
  [box(0), own, { group_id: 0, box_type: null, op_code: 'demo' }],
  [box(0, 2), own, { group_id: null, box_value: 2, op_code: 'demo' }],
  [box(1, 4), own, { group_id: -1, box_type: 2, box_value: 4, op_code: null }],
  [box(3), own, { group_id: -3, op_code: 'demo' }],
  [box(9), ofCustomer, { group_id: -9, box_type: 9, cust_box_id: 7, customer_id: 12 }],
  [box(10), ofCustomer, { group_id: 12, box_type: 10, cust_box_id: 0, op_code: null }],
  [box(12), ofCustomer, { group_id: 7, box_type: 12, customer_id: null }],
  [within, ofCustomer, { group_id: 12, box_type: 17, cust_box_id: 9, contact_id: 5 }],
  [box(99, 5), own, { group_id: 3, op_code: 'demo' }],
])('the server is told which box is meant: %#', (node, owner, query) => {
  expect(buildBoxQuery(node, owner)).toMatchObject(query)
})

it('shows the boxes as a tree, with how much is unread in each', async () => {
  const boxes = new MailBoxes(currentSession(), () => own)
  await boxes.loadMailBoxTree()
  // Nobody has the right to see what is gone for good.
  const names = boxes.mainRootBox?.children.map(({ name }) => name)
  expect(names).toEqual(['收件箱', '待我审批', '待发箱', '已发送', '草稿箱', '已删除'])
  await boxes.loadBoxCounts(null)
  expect(boxes.defaultBox?.label).toMatch(/^收件箱 {2}\(\d+\/\d+\)$/)

  // Until those of somebody else are counted, theirs must not show these numbers.
  boxes.forgetChildren()
  expect(boxes.defaultBox?.label).toBe('收件箱')

  const { customerBox } = boxes
  if (!customerBox) throw new Error('no customers')
  // Both calls pass the check for loaded children before either answer is in; the one that ends
  // later finds them loaded and leaves them alone.
  await Promise.all([boxes.loadBoxChildren(customerBox), boxes.loadBoxChildren(customerBox)])
  expect(customerBox.children[0]).toMatchObject({ box_type: 10, parent: { box_type: 10 } })
  // Being below 0, the value can match a groupCode among the main box's children: -999 belongs to
  // type 1 with value 4.
  boxes.selectStartBox(-999)
  expect(boxes.selected?.name).toBe('待我审批')

  server.disturb('mail/get-box', { status: 500 })
  await expect(boxes.loadMailBoxTree()).rejects.toThrow()
  expect(boxes.roots).not.toEqual([])

  // A box without an id is no parent of those on the first level.
  const result = [
    { box_type: 10, parent_id: 0 },
    { box_id: 1, box_type: 11, parent_id: 0 },
  ]
  server.disturb('mail/get-box', { body: JSON.stringify({ err_code: 0, result }) })
  await boxes.loadMailBoxTree()
  expect(boxes.mainRootBox?.parent).toBeUndefined()
  expect(boxes.customerBox?.childrenLoaded).toBe(false)

  result.unshift({ box_id: 2, box_type: 0, parent_id: 0 })
  server.disturb('mail/get-box', { body: JSON.stringify({ err_code: 0, result }) })
  await boxes.loadMailBoxTree()
  expect(boxes.defaultBox?.box_id).toBe(2)
})

it('shows nobody the boxes and numbers of whom he has left meanwhile', async () => {
  const owner = { ...own }
  const boxes = new MailBoxes(currentSession(), () => owner)
  const result = [
    { box_id: 1, box_type: 11, parent_id: 0 },
    { box_id: 2, box_type: 0, parent_id: 1, box_name: 'in' },
    { box_id: 3, box_type: 9, parent_id: 0 },
    { box_id: 4, box_type: 9, parent_id: 3 },
  ]
  server.disturb('mail/get-box', { body: JSON.stringify({ err_code: 0, result }) })
  // Both requests copy op_code 'demo' before the next line changes it. The tree is still built,
  // but roots other than the main one are emptied, hence 1 and 0 children, and the counts are
  // dropped.
  const loads = [boxes.loadMailBoxTree(), boxes.loadBoxCounts(null)]
  owner.op_code = 'linyue'
  await Promise.all(loads)
  expect(boxes.roots.map(({ children }) => children.length)).toEqual([1, 0])
  expect(boxes.defaultBox?.label).toBe('in')

  const [, folder] = boxes.roots
  if (!folder) throw new Error('no folder')
  const load = boxes.loadBoxChildren(folder)
  owner.op_code = 'demo'
  await load
  expect(folder.childrenLoaded).toBe(false)
})

it('keeps the boxes that the user goes on with when an older answer comes', async () => {
  const boxes = new MailBoxes(currentSession(), () => own)
  const release = server.hold('mail/get-box')
  server.requests.length = 0
  const older = boxes.loadMailBoxTree()
  // The older request must have reached the server before the second one starts, or the hold could
  // catch the wrong one.
  await vi.waitUntil(() => server.requests[0]?.body)
  server.disturb('mail/get-box')
  await boxes.loadMailBoxTree()
  const { roots } = boxes
  release()
  await older
  expect(boxes.roots).toBe(roots)
})

it('tells how much is unread in boxes that are opened later', async () => {
  const boxes = new MailBoxes(currentSession(), () => own)
  const answer = (row: object) => ({ body: JSON.stringify({ err_code: 0, result: [row] }) })
  const count = { contact_id: 5, cust_box_id: 0, total_num: 4, un_read_num: 1 }
  server.disturb('mail/get-box-num', answer(count))
  await boxes.loadBoxCounts(null)
  const contacts = box(17)
  // Group 0 matters here: a box within another takes its number from the row, and without one it
  // would not be counted.
  server.disturb(
    'mail/get-box',
    answer({ box_name: 'Ann', box_type: 0, contact_id: 5, group_id: 0 }),
  )
  await boxes.loadBoxChildren(contacts)
  expect(contacts.children[0]?.label).toBe('Ann  (1/4)')
})

it('counts mails by their boxes, whatever lies between', () => {
  const inbox = box(0)
  inbox.children = [1, 2].map((value) => box(0, value))
  const count = { account: null, contact_id: null, cust_box_id: null, inner_op_code: null }
  distributeBoxCounts(inbox, [
    { ...count, group_id: 0, box_value: 0, total_num: 10, un_read_num: 4 },
    { ...count, group_id: 0, box_value: 2, total_num: 3, un_read_num: 1 },
    { ...count, group_id: -2, box_value: 0, total_num: 99, un_read_num: 9 },
  ])
  // The child with value 1 has no count of its own and gets the inbox less its sibling: 10 - 3 = 7
  // in all, 4 - 1 = 3 unread.
  expect([inbox, ...inbox.children].map(({ label }) => label)).toEqual([
    '  (4/10)',
    '  (3/7)',
    '  (1/3)',
  ])

  // Some servers count a part apart from the whole.
  distributeBoxCounts(inbox, [
    { ...count, group_id: 0, box_value: 2, total_num: 3, un_read_num: 1 },
  ])
  // With nothing counted for the inbox, the remainder is 0 - 3 = -3, and a label shows numbers
  // only above 0.
  expect(inbox.children[0]?.label).toBe('')
})
