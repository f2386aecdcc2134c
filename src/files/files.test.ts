/*
 * Runs pages, directory pickers and the file library service against one sample server. The
 * dialogs are mocks, so a test queues the user's next answer before it starts the action that asks
 * for it. What went out is then read from the server's recorded requests, and what came of it from
 * the page's rows, the overlay or the server's store. The requests are emptied before each test,
 * but nothing here resets the entries, so uploads and new directories can still be there for later
 * tests. A disturbance set for a path has to be taken back by a second call without settings.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { isJsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showBottomSheetPanel, showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { boxes } from './boxes'
import { DirectoryPicker } from './directories/directory-picker'
import { FileActions } from './file-actions'
import { fileLibrary } from './file-library'
import { FileLibraryPage, type FileLibraryRouteArgs } from './library/library-page'
import {
  fileKinds,
  libraryFileToMap,
  newLibraryFile,
  parseLibraryFile,
  parseLibraryRow,
  toAttachment,
} from './library-file'
import { askForFileSearch } from './search'

// The rest of the module stays real. A mock without a queued answer gives undefined, which the
// library takes as a cancelled dialog: nothing is renamed, created or deleted.
vi.mock('@/ui/dialogs', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  showConfirmDialog: vi.fn(),
  showBottomSheetPanel: vi.fn(),
  showTextInputSheet: vi.fn(),
}))

const server = await connectSampleServer()

// The void matters: Vitest takes a function returned from beforeAll for a cleanup to call later,
// and the spy is a function.
beforeAll(() => void vi.spyOn(console, 'debug').mockImplementation(() => {}))
beforeEach(async () => {
  await signIn('demo')
  // Emptied after signing in, so that requests made by the login don't count in the tests.
  server.requests.length = 0
})

const signIn = async (user: string) => startSignedInSession(await login('demo123', user))

/**
 * The bodies keep the order of arrival, so at(-1) is the latest request and the length tells how
 * often a path was called.
 */
const sentTo = (path: string) =>
  server.requests.filter((request) => request.path === path).map(({ body }) => body)

async function openLibrary(
  box: { value: number },
  args: FileLibraryRouteArgs = {},
  finish = (_files?: File[]) => {},
) {
  const page = new FileLibraryPage(args, finish)
  await page.start()
  // A box that the menu doesn't offer is passed over without an error; the page then keeps the one
  // it started with.
  const option = page.boxes.menu.options.find(({ value }) => value === box.value)
  if (option) await page.boxes.menu.choose(option)
  await page.applyFilter()
  return page
}

/**
 * Finds the directory only among rows already loaded, so the list must have been filtered before.
 * It answers the row as it was in the parent's list, whose id then serves as parent_id.
 */
async function openDirectory(page: FileLibraryPage, name: string) {
  const directory = page.list.rows.find((row) => row.name === name)
  if (!directory) throw new Error(`no directory ${name}`)
  await page.list.openRow(directory)
  return directory
}

/**
 * Cuts up to the last dot, as the match is greedy: "file.upload_files" becomes "upload_files". An
 * undefined list stays undefined, so absent actions differ from an empty list.
 */
const titlesOf = (actions: readonly { title: string }[] | undefined) =>
  actions?.map(({ title }) => title.replace(/.*\./, ''))

test('an entry is read strictly and written without the rights', () => {
  const map = { id: 7, kind: 2, name: 'a.pdf', edited_at: '2026-03-04 05:06:07', can_delete: true }
  const file = parseLibraryFile(map)
  expect(file).toMatchObject({ id: 7, note: null, can_add: null, can_delete: true })
  const written = libraryFileToMap(file)
  expect(written).toMatchObject({ edited_at: '2026-03-04 05:06:07', note: null })
  // The number guards both sides: it changes when a right such as can_delete gets into the map,
  // and when a field that is null is left out.
  expect(Object.keys(written)).toHaveLength(26)
  expect(() => parseLibraryFile({ id: '7' })).toThrow('id')
  // Neither entry has a kind, so it is derived: without a guid the row counts as a company
  // directory, with one as a file.
  const kinds = [{}, { guid: 'a' }].map((entry) => parseLibraryRow({ file: entry }).kind)
  expect(kinds).toEqual([fileKinds.companyDirectory, fileKinds.file])
})

test('a list follows its box and the open directory, and goes up again', async () => {
  const page = await openLibrary(boxes.own)
  const directory = await openDirectory(page, '工作记录')
  // Later tests upload into this same directory, so twelve is what it holds before they have run.
  expect(page.list.rows).toHaveLength(12)
  expect(sentTo('file/batch-get').at(-1)).toMatchObject({
    kind: boxes.own.value,
    parent_id: directory.id,
    op_code: 'demo',
    page_size: 50,
    page_index: 1,
    last_id: 0,
  })
  await page.directories.goUp()
  expect(page.directories.currentId).toBe(0)
  expect(page.list.rows.map(({ name }) => name)).toContain('工作记录')
})

// Without a directory the page stays at the top, where at most a new directory is offered;
// uploadFiles refuses a parent_id of 0 as well. The last case opens the same directory as the
// second one, but as another user, and gets nothing.
test.each([
  ['demo', boxes.company, undefined, ['new_directory']],
  ['demo', boxes.company, '单据模板', ['upload_files', 'new_directory']],
  ['demo', boxes.company, '公司制度', []],
  ['demo', boxes.own, undefined, ['new_directory']],
  ['demo', boxes.shared, undefined, []],
  ['demo', boxes.shared, '出运文件', ['upload_files', 'new_directory']],
  ['demo', boxes.shared, '供应商报价', []],
  ['demo', boxes.recent, undefined, []],
  ['hejia', boxes.company, '单据模板', []],
])('%s can add to %o, %s: %j', async (user, box, directory, titles) => {
  await signIn(user)
  const page = await openLibrary(box)
  if (directory) await openDirectory(page, directory)
  expect(titlesOf(page.addActions)).toEqual(titles)
})

test("a colleague's files take something only where he allows it", async () => {
  const page = await openLibrary(boxes.own)
  const directory = await openDirectory(page, '工作记录')
  page.people.choose(['linyue'])
  await page.applyFilter()
  expect(page.addActions).toEqual([])
  // The same directory is entered twice with only can_add changed, so the difference in the
  // actions can come from that right alone.
  await page.directories.enter({ ...directory, can_add: false })
  expect(page.addActions).toEqual([])
  await page.directories.enter({ ...directory, can_add: true })
  expect(titlesOf(page.addActions)).toEqual(['upload_files', 'new_directory'])
})

test('what is chosen before a search stays chosen, and the results tell what was searched for', async () => {
  const page = await openLibrary(boxes.own, { picking: true })
  await openDirectory(page, '工作记录')
  const [first, second] = page.list.rows
  if (!first || !second) throw new Error('too few files')
  page.togglePickedFile(first)

  // Queues one answer of the search sheet. It builds the real form through the source that the
  // page hands to the sheet, types the name, and answers the form, or undefined as when the sheet
  // is closed.
  const typeName = (name: string, isDone: boolean) =>
    vi.mocked(showBottomSheetPanel).mockImplementationOnce(async (_sheet, props) => {
      const form = await Object(props).source()
      form.row.findFormField('name').enterValue(name)
      return isDone ? form : undefined
    })
  const openPage = vi.spyOn(pages, 'push').mockResolvedValueOnce(undefined)
  typeName('price', true)
  await page.search()
  // The search pushes a page instead of returning one, so the results page is built from the
  // arguments caught there. These have to carry the picked files along, or the first page would
  // not see the second choice.
  const results = new FileLibraryPage(Object(openPage.mock.lastCall?.[1]), () => {})
  await results.start()
  results.togglePickedFile(second)
  expect([...page.picked.keys()]).toEqual([first.id, second.id])

  // The name is typed but the sheet is dismissed, so the criteria must still be those of the first
  // search.
  typeName('contract', false)
  await results.search()
  expect(results.criteria?.summary.join()).toContain('price')
  openPage.mockRestore()
})

test('what is done in one list shows in the one below it, too', async () => {
  const [below, above] = [await openLibrary(boxes.own), await openLibrary(boxes.own)]
  for (const page of [below, above]) await openDirectory(page, '工作记录')
  const [renamed, deleted] = above.list.rows
  if (!renamed || !deleted) throw new Error('too few files')
  // Gives the row a path in the upper list only. The last check expects the lower row without it:
  // a change passes on the new name, not the whole row.
  above.list.putRow({ ...renamed, path: 'found here' })
  // Stands in for the opened page of an entry: answering true means that the entry is gone, while
  // a change is reported through onChanged before the page closes.
  const openPage = vi.spyOn(pages, 'push').mockImplementation(async (_route, args) => {
    const { file, onChanged } = Object(args)
    if (file.id === deleted.id) return true
    onChanged({ ...file, name: 'renamed' })
    return undefined
  })
  // Loops over a copy, since opening a row can remove it from the list that is being walked
  // through.
  for (const file of [...above.list.rows].slice(0, 2)) await above.list.openRow(file)
  openPage.mockRestore()
  for (const { list } of [above, below]) {
    await vi.waitFor(() => expect(list.findRow(deleted.id ?? 0)).toBeUndefined())
  }
  expect(below.list.findRow(renamed.id ?? 0)).toEqual({ ...renamed, name: 'renamed' })
})

test('an emptied search form asks for nothing, also not for a kind of directories', async () => {
  const page = await openLibrary(boxes.own)
  const problems: string[] = []
  // Reads the problem before and after the reset. As the callback returns nothing, the sheet
  // counts as closed and no search follows.
  vi.mocked(showBottomSheetPanel).mockImplementationOnce(async (_sheet, props) => {
    const form = await Object(props).source()
    problems.push(form.problem)
    form.reset()
    problems.push(form.problem)
  })
  await page.search()
  expect(problems).toEqual(['', 'file.criteria_not_empty'])
})

test.each([true, false])(
  'staff is searched for by codes, fields keep them: %s',
  async (savesKeys) => {
    const users = await dictionaryCache().loadDictionary('DictUser')
    if (!users) throw new Error('no users')
    const before = users.savesKeys
    // Changes the cached dictionary object itself, which is why the former value is put back
    // below.
    Object.assign(users, { savesKeys })
    vi.mocked(showBottomSheetPanel).mockImplementationOnce(async (_sheet, props) => {
      const form = await Object(props).source()
      // The filter keeps the dictionary's order, and the expected text with its comma relies on
      // that order.
      const chosen = users.items.filter(({ key }) => ['linyue', 'xuhan'].includes(key))
      form.row.findFormField('op_code').applyDictionarySelection(chosen)
      return form
    })
    const criteria = await askForFileSearch()
    Object.assign(users, { savesKeys: before })
    expect(criteria?.request.op_code).toBe('linyue,xuhan')
  },
)

test('a file that does not come is named, and the others come all the same', async () => {
  const finish = vi.fn()
  const page = await openLibrary(boxes.own, { picking: true }, finish)
  await openDirectory(page, '工作记录')
  const [lost, found] = page.list.rows
  if (!lost || !found) throw new Error('too few files')
  const { url } = toAttachment(lost)
  // Only the download of this one file fails; its entry stays in the list and can still be picked.
  server.disturb(url, { status: 404 })
  page.togglePickedFile(lost)
  await page.finishPicking()
  expect(finish).not.toHaveBeenCalled()
  // The lost file is still picked, so the second attempt covers both: one is handed over, the
  // other is named in the message. The slash in the name has to become an underscore in the
  // resulting file.
  page.togglePickedFile({ ...found, name: 'Offer 3/2026.pdf' })
  await page.finishPicking()
  server.disturb(url)
  expect(overlay.content?.text).toBe(`common.file_download_error\n${lost.name}`)
  expect(finish.mock.lastCall?.[0]).toMatchObject([{ name: 'Offer 3_2026.pdf' }])
})

test('what can be done with an entry depends on its owner and the rights', async () => {
  const own = newLibraryFile(currentSession(), {
    id: 1,
    kind: fileKinds.file,
    name: 'a.pdf',
    status: '0',
    can_delete: true,
  })
  // Differs from the own entry in owner, creator and can_delete, so that the following lines can
  // tell ownership from rights.
  const foreign = { ...own, owner_code: 'linyue', created_by: 'linyue', can_delete: null }
  const page = await openLibrary(boxes.own)
  const swipesOf = (file: typeof own) => titlesOf(page.list.options.rowActions?.(file))
  const listener = { onChanged() {}, onLeft() {} }
  const offeredFor = (file: typeof own) => titlesOf(new FileActions(file, listener).ofRow)

  expect(swipesOf(own)).toEqual(['delete', 'operate'])
  expect(swipesOf(foreign)).toEqual(['operate'])
  expect(swipesOf({ ...own, status: '1' })).toEqual(['reduction', 'operate'])
  // Even with can_delete a colleague's deleted entry can't be restored by swiping; that takes the
  // owner.
  expect(swipesOf({ ...foreign, status: '1', can_delete: true })).toEqual(['operate'])
  const everybodys = ['share', 'callout', 'distribution']
  const ofOwner = ['rename', 'transfer_directory']
  expect(offeredFor(own)).toEqual([...everybodys, ...ofOwner, 'send_email'])
  expect(offeredFor(foreign)).toEqual([...everybodys, 'send_email'])
  expect(offeredFor({ ...own, kind: fileKinds.ownDirectory })).toEqual([
    'callout',
    'distribution',
    ...ofOwner,
  ])
})

test('files go up as far as the server takes them, each once, also when an answer gets lost', async () => {
  const page = await openLibrary(boxes.own)
  const { id } = await openDirectory(page, '工作记录')
  // The first one takes the longest.
  const files = ['一.TXT', '二.exe', '三.txt'].map(
    (name, index) => new File(['text'.repeat(index ? 1 : 200_000)], name),
  )
  const added: (string | null)[] = []
  // The server stores the entry but the answer never arrives, so the library has to keep it as
  // unanswered.
  server.disturb('file/add', { loseAnswer: true })
  // The disturbance ends only once the user is asked, so the first attempt surely fails and the
  // repeated one gets through.
  vi.mocked(showConfirmDialog).mockImplementationOnce(async (question) => {
    expect(question).toContain('upload_failed_again')
    server.disturb('file/add')
    return 'yes'
  })
  await fileLibrary().uploadFiles(id ?? 0, files, ({ name }) => added.push(name))
  // The first file has 800,000 bytes and the third only 4, yet they are added in the order chosen,
  // because each adding waits for the one before. "TXT" is accepted whatever its case.
  expect(added).toEqual(['一.TXT', '三.txt'])
  expect(overlay.content?.text).toMatch(/^file.not_upload_type.*二.exe$/)
  // Two accepted files, two requests: on the retry findAdded discovers the stored entry, and it
  // isn't posted again.
  expect(sentTo('file/add')).toHaveLength(2)
  await page.list.refresh()
  const names = page.list.rows.map(({ name }) => name)
  expect(names.filter((name) => name === '一.TXT')).toHaveLength(1)
})

test.each([
  ['a copy', { loseAnswer: true }],
  ['a copy', { status: 503, body: '' }],
  ['the file itself', { loseAnswer: true }],
])(
  'a file goes up as it is now when %s is corrected after a lost upload: %j',
  async (corrected, disturbance) => {
    const page = await openLibrary(boxes.own)
    const { id } = await openDirectory(page, '工作记录')
    const name = `prices of ${corrected} ${Object.keys(disturbance).join()}.txt`
    const upload = (file: File) => fileLibrary().uploadFiles(id ?? 0, [file])
    // Both versions have the same name and 9 bytes, so findUnanswered takes the second for the
    // first. Only haveSameBytes tells them apart, at the fifth byte: "1" against "2". Without it
    // the old content would be added.
    const former = new File(['USD 12.50'], name)
    server.disturb('file/add', disturbance)
    vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
    expect(await upload(former)).toBe(false)
    server.disturb('file/add')
    // Browsers read only what was chosen.
    if (corrected === 'the file itself')
      vi.spyOn(former, 'arrayBuffer').mockRejectedValue(new DOMException('', 'NotReadableError'))
    // When the former file can't be read any more, the comparison fails, which counts as
    // different, and the new content goes up under a guid of its own.
    expect(await upload(new File(['USD 21.50'], name))).toBe(true)
    await page.list.refresh()
    const uploaded = page.list.rows.filter((row) => row.name === name)
    const texts = uploaded.map(({ guid }) => `${server.store.files.get(guid ?? '')?.content}`)
    // The first version may have reached the server too, so the list can hold both; the corrected
    // one must be among them.
    expect(texts).toContain('USD 21.50')
  },
)

test('nobody looks for files that the server takes none of', async () => {
  const page = await openLibrary(boxes.own)
  await openDirectory(page, '工作记录')
  const upload = page.addActions.find(({ title }) => title === 'file.upload_files')
  // Forgets the calls of earlier tests, which would spoil both checks of the sheet below.
  vi.mocked(showBottomSheetPanel).mockClear()
  // An answer without a list must not be remembered as the accepted types, or the second try would
  // fail though the server has recovered.
  server.disturb('file/accept-ext', { body: JSON.stringify({ err_code: 0, result: null }) })
  upload?.action?.()
  await vi.waitFor(() => expect(overlay.content?.text).toBe('file.set_upload_type'))
  expect(showBottomSheetPanel).not.toHaveBeenCalled()
  server.disturb('file/accept-ext')
  upload?.action?.()
  await vi.waitFor(() => expect(showBottomSheetPanel).toHaveBeenCalledOnce())
})

test('a directory can go anywhere but into itself', async () => {
  const page = await openLibrary(boxes.own)
  const [directory, other] = page.list.rows
  if (!directory || !other) throw new Error('too few directories')
  const picker = new DirectoryPicker(directory)
  // An own one goes to the company only where the user chooses so.
  expect(picker.target?.kind).toBe(fileKinds.ownDirectory)
  const company = new DirectoryPicker({ ...directory, kind: fileKinds.companyDirectory })
  expect(company.target?.kind).toBe(fileKinds.companyDirectory)
  await picker.directories.enter(directory)
  // The invented id stands for a directory inside the moved one. It is refused for the way leading
  // to it, not for its own id.
  await picker.directories.enter({ ...other, id: 99_999 })
  expect(picker.target).toBeUndefined()
  await picker.directories.goToTop()
  await picker.directories.enter(other)
  expect(picker.target?.id).toBe(other.id)

  await picker.directories.goToTop()
  // The chosen target is the top, where the directory lies already, so the move answers false and
  // sends nothing.
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce(picker.target)
  expect(await fileLibrary().moveLibraryFile(directory)).toBe(false)
  expect(sentTo('file/move-to')).toEqual([])
  picker.people.choose(['linyue'])
  expect(picker.target).toBeUndefined()
})

// What follows the last dot is an ending only if it contains a letter and has a known file type.
// ".1" has no letter and ".Ltd" no type, so ".xlsx" is added to both; ".csv" passes and replaces
// ".txt". "README" has no ending to keep, and a directory's name is taken as entered.
test.each([
  ['file', 'Offer 2027.xlsx', 'Offer Martaland', 'Offer Martaland.xlsx'],
  ['file', 'Offer 2027.xlsx', 'Offer 2.1', 'Offer 2.1.xlsx'],
  ['file', 'Offer 2027.xlsx', 'Offer ABC Co.Ltd', 'Offer ABC Co.Ltd.xlsx'],
  ['file', 'plan.DWG', 'new plan.dwg', 'new plan.dwg'],
  ['file', 'list.txt', 'list.csv', 'list.csv'],
  ['file', 'README', 'Mr. Smith', 'Mr. Smith'],
  ['ownDirectory', 'offers.old', 'offers', 'offers'],
] as const)('a %s called %s, renamed to %s, is then %s', async (kind, name, entered, expected) => {
  const file = newLibraryFile(currentSession(), { id: 1, kind: fileKinds[kind], name })
  // The empty result still counts as done, so the new name must come from what was entered, not
  // from the answer.
  server.disturb('file/rename', { body: '{"err_code":0,"result":{}}' })
  vi.mocked(showTextInputSheet).mockResolvedValueOnce(entered)
  expect(await fileLibrary().renameLibraryFile(file)).toMatchObject({ name: expected })
  expect(sentTo('file/rename')).toMatchObject([{ file: { name: expected } }])
  server.disturb('file/rename')
})

// Neither answer has an id at its top level, where postNew looks for it, so the entry has to be
// searched for by findAdded.
test.each([null, { file: { id: 1 } }])(
  'a new directory is found though the server answers only %j',
  async (result) => {
    const page = await openLibrary(boxes.own)
    // Each case needs its own name: the search goes by kind and name and could otherwise find the
    // directory of the other case.
    const name = `新目录 ${JSON.stringify(result)}`
    const body = JSON.stringify({ err_code: 0, err_msg: '', result })
    server.disturb('file/add', { loseAnswer: true, body })
    vi.mocked(showTextInputSheet).mockResolvedValueOnce(name)
    const added = await fileLibrary().createDirectory({ parent_id: 0, kind: 1 })
    server.disturb('file/add')
    await page.list.refresh()
    const stored = page.list.rows.find((row) => row.name === name)
    expect(stored).toBeDefined()
    expect(added).toMatchObject({ id: stored?.id, name, kind: fileKinds.ownDirectory })
  },
)

test('a refused deletion leaves the entry where it is', async () => {
  const page = await openLibrary(boxes.company)
  await openDirectory(page, '公司制度')
  const [file] = page.list.rows
  if (!file) throw new Error('an empty directory')
  // Goes past the confirmation, so the refusal comes from the server, whose own text is then
  // shown.
  expect(await fileLibrary().requestFileDelete(file)).toBe(false)
  expect(overlay.content?.text).toBe('您没有此操作的权限')
  await page.list.refresh()
  expect(page.list.findRow(page.list.rowKey(file))).toBeDefined()
})

test('what is done late does not show where the user has gone meanwhile', async () => {
  const page = await openLibrary(boxes.own)
  const directory = await openDirectory(page, '工作记录')
  const [file] = page.list.rows
  if (!file) throw new Error('an empty directory')
  // The user leaves the directory before the change is reported, so the file must not turn up in
  // the list of the parent.
  const openPage = vi.spyOn(pages, 'push').mockImplementationOnce(async (_route, args) => {
    await page.directories.goUp()
    if (isJsonMap(args) && typeof args.onChanged === 'function') args.onChanged(file)
    return undefined
  })
  await page.list.openRow(file)
  expect(openPage).toHaveBeenCalledOnce()
  const shownIds = () => page.list.rows.map(({ id }) => id)
  expect(shownIds()).not.toContain(file.id)

  // The box is switched while the directory is still being created; the result belongs to the list
  // that was left.
  const creating = vi.spyOn(fileLibrary(), 'createDirectory').mockImplementationOnce(async () => {
    const company = page.boxes.menu.options.find(({ value }) => value === boxes.company.value)
    if (company) await page.boxes.menu.choose(company)
    await page.applyFilter()
    return { ...directory, id: 99_999, can_add: true, can_update: true, can_delete: true }
  })
  const create = page.addActions.find(({ title }) => title === 'file.new_directory')
  await create?.action?.()
  await vi.waitFor(() => expect(creating).toHaveResolved())
  // Gives the page a turn to handle the answer, as a row added wrongly could otherwise appear only
  // after the check.
  await Promise.resolve()
  // An empty list would pass the next check without proving anything.
  expect(shownIds()).not.toHaveLength(0)
  expect(shownIds()).not.toContain(99_999)
})
