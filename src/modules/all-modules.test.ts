/*
 * Runs the same four tests against each built module, on a sample server and with one signed-in
 * user. They list, search, view, edit, submit and copy records through the real page classes, and
 * use a module's own page class where its definition names one. Steps that a definition or the
 * user's rights don't allow are skipped by an early return, so a passing test may have done only
 * part of its work. A separate test looks at the parts of an inspection.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { findChanged } from '@/bills/actions/current-state'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import type { EditedBill } from '@/bills/edit/edited-bill'
import { loadImportInterface } from '@/bills/import/definitions'
import { BillListPage } from '@/bills/list/bill-list-page'
import { withBlocksBelow, type BillBlock } from '@/bills/model/bill-block'
import { pathOf } from '@/bills/model/module'
import { findKind, kindOf } from '@/bills/model/record-kinds'
import { BillEditRouteArgs, BillViewRouteArgs } from '@/bills/model/route-args'
import { isLive } from '@/bills/model/standing'
import { hasUserRight } from '@/bills/rights'
import { choiceOf } from '@/bills/rules/row-rules'
import { BillSearchPage } from '@/bills/search/bill-search-page'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { placesBelow } from '@/warehouse/places'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { inspectionReports } from './inspection'
import { builtModules, loadBillModule } from './routes'

// What every module of the catalogue can do, as far as its definition says so.

/** Says yes to all questions, and takes the first of all choices. */
vi.mock('@/ui/dialogs/panels', () => ({
  panels: {
    // Flows are looked at first, since that dialog expects an opinion along with the flow. A panel
    // without options, or with an empty list of them, gets 'yes'.
    async show({ props }: { props: { flows?: unknown[]; options?: unknown[] } }) {
      if (props.flows) return { opinion: '', flow: props.flows[0] }
      return props.options?.[0] ?? 'yes'
    },
  },
}))

await connectSampleServer()
// Later tests compare the maker of a record with 'boss', so this name and theirs must change
// together.
await startSignedInSession(await login('demo123', 'boss'))
/**
 * Actions that navigate resolve at once and open nothing.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
afterEach(() => void openPage.mockClear())

async function openList(id: number) {
  const module = await loadBillModule(id)
  if (!module) throw new Error(`no module ${id}`)
  const page = new (module.listPage ?? BillListPage)(module, { boxType: 'bmOperator' })
  await page.start()
  // The page and its list keep their errors apart, so both are checked: first that the page has
  // started, then that its rows have come.
  expect(page.loadError).toBe('')
  await page.reload()
  expect(page.rows.list.error).toBe('')
  return { module, page, rows: page.rows, list: page.rows.list }
}

/** Enters something in a field that must not stay empty. */
async function fill(field: FormField) {
  // The order of the cases matters: a field with options takes the first one whatever its editor
  // is, and the dictionary is asked only when no simpler case fits.
  const kind = editorKindOf(field)
  if (field.options?.[0]) return field.chooseOption(field.options[0])
  if (kind === 'date') return field.enterValue('2026-05-04')
  if (kind === 'dateTime') return field.enterValue('2026-05-04 10:00:00')
  if (kind === 'int' || kind === 'decimal') return field.enterText('3')
  // Whose record it is decides who may see it.
  if (field.field_name === 'opcode') return field.enterText('boss')
  if (!field.isFromDictionary) return field.enterText('x')
  const dictionary = await dictionaryCache().loadDictionary(field.dict_name)
  const filterValue = field.parentFilter.value
  // One sort of dictionary is asked for a page of items, the other filters what it has. Both
  // respect the value of the parent field, and without a match the field stays empty.
  const items = dictionary?.usesSystemNumbers
    ? await dictionaryCache().fetchDictionaryPage(dictionary, { filterValue })
    : dictionary?.filterDictionaryItems(filterValue)
  if (items?.[0]) field.applyDictionarySelection([items[0]])
}

async function fillRequired(row: RecordRowModel) {
  // Fields are filled one after another, and each is looked at only when its turn comes, so a
  // value that an earlier choice has brought along is kept.
  for (const field of row.fields) {
    // A zero counts as empty: a required number that shows 0 becomes 3.
    const isEmpty = ['', '0'].includes(field.text)
    if (field.required && !field.is_readonly && isEmpty && editorKindOf(field)) await fill(field)
  }
}

/** A new bill has at least one row of goods, which lie in a place if it is one of the warehouse. */
async function addGoods(edited: EditedBill) {
  const add = async (block: BillBlock | undefined, parent?: RecordRowModel) => {
    const row = block?.addRecord({}, parent)
    if (!block || !row) return undefined
    // The row is prepared before the gaps are filled, so that values set by the preparation are
    // not replaced by made-up ones.
    await edited.prepareRow(block, row)
    await fillRequired(row)
    return row
  }
  // Only the first block that holds goods and accepts new records gets a row; a module without one
  // gets none.
  const goods = edited.bill.blocks.find(({ kind, mayAddRecords }) => kind.goods && mayAddRecords)
  // Goods that go out, or elsewhere, must lie in stock: outbound.test.ts has a bill of them.
  if (goods?.fields.some(({ dataKey }) => /^(out|new)storageid$/.test(dataKey))) return
  const row = await add(goods)
  if (row && choiceOf(goods?.kind.goods)) {
    expect(row.findFormField('goodscode')?.dict_name).toBe('DictInputProduct')
  }
  // The place hangs below the row just made. If the goods have no block of places, add returns
  // without doing anything.
  await add(placesBelow(goods), row)
}

describe.each(builtModules)('module %i', (id) => {
  test('lists its records, finds one by its number and shows it with all parts', async () => {
    const { module, page, list } = await openList(id)
    // An empty list gives {} here, the key becomes NaN, and the next expectation fails, so each
    // module needs at least one sample record.
    const [first = {}] = list.rows
    const key = Number(first[module.fields.id])
    expect(key).toBeGreaterThan(0)

    const number = textOf(first[module.fields.bill_no])
    if (module.query_kind && number) {
      const search = new (module.searchPage ?? BillSearchPage)(module)
      await search.start()
      search.searchByText([{ text: number }])
      // The search is started without a promise to await, so the result is polled until the key
      // turns up among the rows.
      await vi.waitFor(() =>
        expect(search.rows.list.rows.map((row) => Number(row[module.fields.id]))).toContain(key),
      )
    }

    const view = new (module.viewPage ?? BillViewPage)(
      module,
      new BillViewRouteArgs(key, page.rows),
      vi.fn(),
    )
    await view.start()
    expect(view.loadError).toBe('')
    expect(view.blocks.length).toBeGreaterThan(0)
    for (const block of view.blocks) {
      await block.load()
      const [row] = block.recordsOf()
      // What the server lists below a record has the fields of its form.
      if (row && block.kind.type === 'rows') expect(block.forms.view.definitions).not.toEqual([])
      // Blocks further down are loaded for a particular row, so they are skipped where the block
      // above is empty.
      for (const below of withBlocksBelow(block.childBlocks)) if (row) await below.load(row)
    }
    expect(view.buildViewActions().length).toBeGreaterThan(0)
    // Who approves it is told of changes, and only of these.
    expect(await findChanged(view.bill.model, first)).toBeUndefined()
    // The same question is put twice: with the row of the list, and with the full record and its
    // bill. Neither may report a change, as nobody has touched the record.
    expect(await findChanged(view.bill.model, view.record, view.bill)).toBeUndefined()
  })

  test('makes, changes, submits and deletes a record as far as its rights allow', async () => {
    const { module, rows, list } = await openList(id)
    const { fields, routes, add_right, kinds } = module
    if (!routes.edit) return
    // The right of the kind that findKind gives without a record goes before the module's general
    // add_right.
    const mayAdd = hasUserRight(findKind(module)?.right ?? add_right)
    // Filled by the listener as pages save, so saved[0] is the key that the server gave the new
    // record.
    const saved: number[] = []
    const listener = {
      onRowsChanged: vi.fn(),
      onRecordSaved: (key: number) => void saved.push(key),
    }
    const openEditPage = async (key: number) => {
      const args = new BillEditRouteArgs(key, listener)
      const edit = new (module.editPage ?? BillEditPage)(module, args, vi.fn())
      await edit.start()
      expect(edit.loadError).toBe('')
      return edit
    }
    if (mayAdd) {
      // A key of -1 opens a record that doesn't exist yet. It must not count as modified before
      // anything has been entered.
      const edit = await openEditPage(-1)
      expect(edit.isModified).toBe(false)
      const { bill, imports } = edit.edited
      // Where goods are taken over from other bills, the menu for it is built from data that
      // arrives later, hence the wait.
      if (bill.blocks.some(({ kind }) => kind.filledBy === 'bill')) {
        await vi.waitFor(() => expect(imports.buildImportMenuItems(bill)).not.toEqual([]))
      }
      await fillRequired(edit.head)
      edit.head.findFormField('remark')?.enterText('new')
      await addGoods(edit.edited)
      await edit.save()
      // Both are compared at once, so a failed save shows the text of the snack bar in the test's
      // output.
      expect([overlay.snackBar, overlay.content?.text]).toEqual(['', 'common.save_success'])
      // Read from the server again, as the page would show its own values even if they had not
      // been stored.
      const record = await currentSession().loadData(pathOf(module, 'get'), {
        data: module.recordQuery?.(saved[0] ?? 0) ?? { bill_id: saved[0] },
      })
      expect(Number(record?.[fields.id])).toBe(saved[0])
      expect(kindOf(module, record ?? {})).toBe(kinds?.[0])
    }

    const isOwnDraft = (row: JsonMap) =>
      isLive(row) && textOf(row[fields.approve_status]) === '0' && row[fields.op_code] === 'boss'
    // Without the right to add, a draft of the user's own is looked for in the list. None found
    // gives 0, and the test ends there.
    const draft = mayAdd ? saved[0] : Number(list.rows.find(isOwnDraft)?.[fields.id] ?? 0)
    if (!draft) return
    const edit = await openEditPage(draft)
    if (!edit.isReadOnly) {
      // A text that the user types himself: neither read-only nor numbered automatically, so that
      // the change is not refused or overwritten.
      const isPlain = (field: FormField) =>
        /^(text|memo)$/.test(editorKindOf(field) ?? '') && !field.is_readonly && !field.autoNumber
      const text = edit.head.fields.find(isPlain)
      text?.enterText('changed')
      await edit.save()
      expect([overlay.snackBar, overlay.content?.text]).toEqual(['', 'common.save_success'])
      const again = await openEditPage(draft)
      // If the form has no such field, text is undefined and both sides are undefined, so the line
      // still holds.
      expect(again.head.findFormField(text?.field_name)?.value).toBe(text && 'changed')
    }
    // The list was loaded before the record was saved and has to be refreshed to find it. Filters
    // may still keep it out, which ends the test.
    await list.refresh()
    const row = list.findRow(draft)
    if (!row) return
    const submit = (await rows.buildRowMoreActions(row)).find(
      ({ title }) => title === 'quotation.submit_for_approval',
    )
    // The mocked panel answers whatever is asked on the way, and the status goes from '0' to '1'.
    await submit?.action?.()
    if (submit) expect(textOf(list.findRow(draft)?.[fields.approve_status])).toBe('1')
  })

  test('starts only imports that the company has set up', async () => {
    const module = await loadBillModule(id)
    const { blocks = {}, followOns = [], head } = module ?? {}
    // Import kinds are named in three places of a definition: follow-on bills, rules of the head,
    // and the goods of blocks. Entries without one drop out in flatMap.
    const kinds = [
      ...followOns.map(({ importKind }) => importKind),
      ...Object.values(head?.rules ?? {}).map(({ importScheme }) => importScheme),
      ...Object.values(blocks).map(({ goods }) => choiceOf(goods)?.importKind),
    ].flatMap((kind) => kind ?? [])
    // A kind that loads becomes an empty list, so only the missing ones remain, and a failure
    // names them.
    const missing = await Promise.all(
      kinds.map(async (kind) => ((await loadImportInterface(kind)) ? [] : kind)),
    )
    expect(missing.flat()).toEqual([])
  })

  test("makes a copy of a colleague's record one's own", async () => {
    const { module, list } = await openList(id)
    const { fields, routes, hasCopies = true } = module
    // Rows without a maker are left out along with the user's own, as neither could show that the
    // maker changes.
    const theirs = list.rows.find((row) => !['', 'boss'].includes(textOf(row[fields.op_code])))
    if (!routes.edit || !hasCopies || !theirs) return
    const args = new BillEditRouteArgs(Number(theirs[fields.id]), undefined, { copy: true })
    const edit = new (module.editPage ?? BillEditPage)(module, args, vi.fn())
    await edit.start()
    const { userName, personal_name } = currentSession()
    // Checked only where the form has the field, since not each module shows who made a record.
    const expectOwn = (name: string, own: string) => {
      const field = edit.head.findFormField(name)
      if (field) expect(field.value).toBe(own)
    }
    expectOwn(fields.op_code, userName)
    expectOwn(fields.op_name, personal_name)
  })
})

test('what an inspection has found stands in parts of its own', async () => {
  const { list } = await openList(2400)
  const args = new BillViewRouteArgs(Number(list.rows.at(-1)?.id))
  const { viewPage: ViewPage = BillViewPage, editPage: EditPage = BillEditPage } = inspectionReports
  const view = new ViewPage(inspectionReports, args, vi.fn())
  await view.start()
  const parts = view.blocks.map(({ name }) => name)
  // The load error stands first in the comparison, so a failed start shows its reason and not just
  // missing blocks.
  expect([view.loadError, ...parts]).toEqual(['', 'report', 'rep_file_info'])
  await view.blocks[0]?.load()
  expect(view.blocks[0]?.recordsOf().length).toBeGreaterThan(0)
  const edit = new EditPage(inspectionReports, new BillEditRouteArgs(args.billId), vi.fn())
  await edit.start()
  expect([view.subject, edit.subject]).toEqual(Array(2).fill('inspection.inspection_reports'))
})
