/*
 * Checks the address book, the letters of avatars and the chat home page against a sample server.
 * The directory is loaded once before the tests, and the book is read as indented lines, so one
 * comparison covers both order and depth.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { chatDirectory } from '../directory/directory'
import { avatarLetters } from '../directory/avatar'
import { ChatHomePage } from '../home/chat-home-page'
import { AddressBook } from './address-book'

const server = await connectSampleServer()
beforeAll(async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  await chatDirectory().loadChatDirectory()
})

const linesOf = (book: AddressBook) =>
  book.rows.map((row) => '  '.repeat(row.depth) + ('node' in row ? row.node.name : row.member.name))

it('opens a company with all its departments, and shows all that a search finds', () => {
  const book = new AddressBook(chatDirectory())
  // Taps by line number as the book stands now; lines of members are ignored.
  const tap = (line: number) => {
    const row = book.rows[line]
    if (row && 'node' in row) book.toggle(row.node)
  }
  expect(linesOf(book)).toEqual(['宁波岚栩进出口有限公司'])
  tap(0)
  const all = linesOf(book)
  expect(all).toContain('    业务一部（欧洲）')
  tap(all.indexOf('  业务中心'))
  expect(linesOf(book)).not.toContain('    业务一部（欧洲）')
  // A blank search shows the whole tree, even the department closed just before.
  book.searchText = ' '
  expect(linesOf(book)).toEqual(all)
  // Case and outer spaces do not count, and the match comes with all departments above it.
  book.searchText = ' ZHAOGANG '
  expect(linesOf(book)).toEqual([
    '宁波岚栩进出口有限公司',
    '  单证物流部',
    '    仓库',
    '      赵刚',
  ])
  tap(0)
  expect(linesOf(book)).toEqual(['宁波岚栩进出口有限公司'])
  expect(chatDirectory().organizationPath(11)).toBe('宁波岚栩进出口有限公司\\单证物流部\\仓库')
  expect(chatDirectory().organizationPath(99)).toBe('')
})

// A user gets the last two characters, a group the first one after trimming.
it.each([
  ['user', '沈嘉宁', '嘉宁'],
  ['user', 'Ab Cd', 'Cd'],
  ['user', 'x', 'x'],
  ['user', '', ''],
  ['group', ' 出运协调群', '出'],
] as const)('a %s named "%s" without a picture is "%s"', (type, name, letters) => {
  expect(avatarLetters({ type, name })).toBe(letters)
})

it.each([
  ['fails', { status: 500 }],
  ['says nothing', { body: JSON.stringify({ err_code: 0, result: null }) }],
])('comes when its tab is chosen again after a load that %s', async (_, answer) => {
  await startSignedInSession(await login('demo123', 'demo'))
  server.disturb('chat/contacts', answer)
  const page = new ChatHomePage()
  await page.start()
  // The server must answer normally again before the tab is chosen, as that choice starts the
  // second load.
  server.disturb('chat/contacts')
  expect(page.addressBook.rows).toEqual([])
  page.choose('address_book')
  await vi.waitFor(() => expect(page.addressBook.rows).toHaveLength(1))
  expect(page.loadState).toBe('ready')
})
