/*
 * Puts PagedRows through its loading: pages in order, late answers, failures, rows that come or go
 * meanwhile, and servers that count or page in odd ways. createList hands each request to the
 * test, which answers or fails it when it likes; createServer answers by itself from rows that may
 * change between loads. A load runs as far as its query before it first waits, so a request stands
 * in `asked` as soon as loadMore returns. The rows may be looked at only after the load has been
 * awaited or polled for.
 */
import { expect, test } from 'vitest'
import { PagedRows, type PageRequest } from './paged-rows'

interface Row {
  id: number
  name?: string
}

const rowsFrom = (first: number, count: number): Row[] =>
  Array.from({ length: count }, (_, offset) => ({ id: first + offset }))

/** A list whose server answers when the test says so. */
function createList(pageSize = 50) {
  const asked: (PageRequest<Row> & {
    answer: (rows?: Row[]) => void
    fail: (error: Error) => void
  })[] = []
  const list = new PagedRows<Row>({
    rowKey: ({ id }) => id,
    pageSize,
    query: (page) =>
      new Promise((answer, fail) => {
        // The copy still holds the same signal object, so a test sees here when the list gives up
        // a request.
        asked.push({ ...page, answer, fail })
      }),
  })
  return { list, asked }
}

test('pages follow each other until one is not full', async () => {
  const { list, asked } = createList()
  const first = list.loadMore()
  // The first page is still on its way, so this returns without asking.
  await list.loadMore()
  expect(asked).toHaveLength(1)
  asked[0]?.answer(rowsFrom(1, 50))
  await first
  expect(list).toMatchObject({ loading: undefined, allLoaded: false })

  const second = list.loadMore()
  asked[1]?.answer([])
  await second
  expect(asked.map(({ index, size }) => [index, size])).toEqual([
    [1, 50],
    [2, 50],
  ])
  // "This month" means the same to both, also if one comes after midnight.
  expect(asked[1]?.askedAt).toBe(asked[0]?.askedAt)
  expect(list.allLoaded).toBe(true)
  expect(list.rows).toHaveLength(50)
  await list.loadMore()
  expect(asked).toHaveLength(2)
})

test('a row that comes again replaces its earlier self', async () => {
  const { list, asked } = createList(2)
  for (const page of [
    [{ id: 1 }, { id: 2, name: 'old' }],
    [{ id: 2, name: 'new' }, { id: 3 }],
  ]) {
    const loading = list.loadMore()
    asked.at(-1)?.answer(page)
    await loading
  }
  // The second page finds key 2 at place 1 and overwrites it there; key 3 has no place yet and
  // goes to the end.
  expect(list.rows).toEqual([{ id: 1 }, { id: 2, name: 'new' }, { id: 3 }])
})

test('an answer that comes after a newer question changes nothing', async () => {
  const { list, asked } = createList()
  // Each load aborts the signal of the one before, so the last refresh alone may still change the
  // list.
  const loads = [list.loadMore(), list.refresh(), list.refresh()]
  expect(asked.map(({ index, signal }) => [index, signal.aborted])).toEqual([
    [1, true],
    [1, true],
    [1, false],
  ])
  // The newest answers first. The other two end later, find their signals aborted and leave rows,
  // error and `loading` as they are.
  asked[2]?.answer([{ id: 3 }])
  asked[0]?.answer(rowsFrom(100, 50))
  asked[1]?.fail(new Error('cancelled'))
  await Promise.all(loads)
  expect(list).toMatchObject({ loading: undefined, error: '', allLoaded: true })
  expect(list.rows).toEqual([{ id: 3 }])
})

test('a page that has closed is no longer waited for', async () => {
  const { list, asked } = createList()
  const loading = list.loadMore()
  list.stop()
  expect(asked[0]?.signal.aborted).toBe(true)
  asked[0]?.fail(new Error('cancelled'))
  await loading
  expect(list).toMatchObject({ loading: undefined, error: '', failed: undefined })
})

test('what changes during a refresh is not undone by its answer', async () => {
  const { list, asked } = createList()
  const loading = list.loadMore()
  asked[0]?.answer(rowsFrom(1, 3))
  await loading
  void list.refresh()
  for (const key of [1, 2]) list.selection.toggleRow(key)
  // A refresh is on its way whose answer may be older than this row, so putRow starts another: the
  // third request, which aborts the second.
  list.putRow({ id: 1, name: 'saved' })
  asked[1]?.answer(rowsFrom(1, 3))
  asked[2]?.answer([{ id: 1, name: 'saved' }, { id: 3 }])
  await expect.poll(() => list.loading).toBeUndefined()
  expect(list.rows).toEqual([{ id: 1, name: 'saved' }, { id: 3 }])
  expect([list.selection.getSelectedKeys(), list.selection.allSelected]).toEqual([[1], false])
})

test('a failed page can be asked for again; a failed refresh leaves what could be read', async () => {
  const { list, asked } = createList(2)
  const answer = async (loading: Promise<void>, rows: Row[] | Error) => {
    if (rows instanceof Error) asked.at(-1)?.fail(rows)
    else asked.at(-1)?.answer(rows)
    await loading
  }
  await answer(list.loadMore(), rowsFrom(1, 2))
  await answer(list.loadMore(), new Error('No connection'))
  expect(list).toMatchObject({ error: 'No connection', failed: 'more', allLoaded: false })
  expect(list.rows).toHaveLength(2)
  await answer(list.loadMore(), rowsFrom(3, 2))
  expect(list.error).toBe('')

  await answer(list.refresh(), new Error('No connection'))
  expect(list).toMatchObject({ error: 'No connection', failed: 'refresh' })
  expect(list.rows).toHaveLength(4)
  await answer(list.loadMore(), rowsFrom(5, 2))
  // The failed second page is asked for again under the same number. The failed refresh asks for
  // page 1 but leaves four rows covered, so the next page is 4 / 2 = 2, counted from 1: 3.
  expect(asked.map(({ index }) => index)).toEqual([1, 2, 2, 1, 3])
  expect(list.rows).toEqual(rowsFrom(1, 6))

  // The rows of one question are no answer to the next one.
  const restart = list.restart()
  expect(list.rows).toEqual([])
  await answer(restart, new Error('No connection'))
  expect(list).toMatchObject({ failed: 'more', allLoaded: false })
  expect(list.rows).toEqual([])
})

test('a list without rows can be asked for again after a failed refresh', async () => {
  const { list, asked } = createList()
  const loading = list.loadMore()
  asked[0]?.answer([])
  await loading
  const refresh = list.refresh()
  asked[1]?.fail(new Error('No connection'))
  await refresh
  // The empty page has set allLoaded, so loadMore would do nothing; retry sees that a refresh
  // failed and refreshes again.
  const retry = list.retry()
  asked[2]?.answer([{ id: 1 }])
  await retry
  expect(list.rows).toEqual([{ id: 1 }])
})

/** A list on a server whose rows change. */
function createServer(count: number, pageSize: number) {
  const server = { rows: rowsFrom(1, count) }
  const list = new PagedRows<Row>({
    rowKey: ({ id }) => id,
    pageSize,
    firstPage: 0,
    async query({ index, size, pageCounts }) {
      // The count is taken when the page is asked for, the rows after a wait, so a change in
      // between shows in the rows alone.
      const { length } = server.rows
      Object.assign(pageCounts, { row_count: length, page_count: Math.ceil(length / size) })
      await Promise.resolve()
      return server.rows.slice(index * size, (index + 1) * size)
    },
  })
  const remove = (ids: number[]) => {
    server.rows = server.rows.filter(({ id }) => !ids.includes(id))
    list.removeRows(ids)
  }
  return { server, list, remove }
}

test('after rows have gone, none is left out and the total is right', async () => {
  const { server, list, remove } = createServer(12, 5)
  await list.loadMore()
  remove([1, 2, 4])
  // The count goes from 12 to 9, which makes two pages of 5. Covered rows drop from 5 to 2, so the
  // next load asks for the first page again.
  expect(list.pageCounts).toEqual({ row_count: 9, page_count: 2 })
  expect(list.rows).toEqual([{ id: 3 }, { id: 5 }])

  const loading = list.loadMore()
  // Removing during a load aborts it and starts another. `loading` belongs to the aborted one,
  // which is why the loop polls until the list is idle.
  remove([5])
  await loading
  while (!list.allLoaded) {
    await expect.poll(() => list.loading).toBeUndefined()
    await list.loadMore()
  }
  expect(list.rows).toEqual(server.rows)
})

test('none is left out either when somebody else takes rows away', async () => {
  const { server, list } = createServer(17, 5)
  await list.loadMore()
  await list.loadMore()
  server.rows = server.rows.filter(({ id }) => id > 2)
  while (!list.allLoaded) await list.loadMore()
  // The count falls from 17 to 15, so covered goes from 10 to 8 and the second page is read again,
  // from where rows 11 and 12 have moved. Rows 1 and 2 stay, as loading more takes nothing out.
  expect(list.rows).toEqual(rowsFrom(1, 17))
})

test.each<[string, (rows: Row[]) => Row[]]>([
  ['put in many rows', (rows) => [...rowsFrom(101, 10), ...rows]],
  ['take out one after the other', (rows) => rows.slice(0, -1)],
])('a list comes to its last row, also when others %s', async (_, change) => {
  const { server, list } = createServer(40, 5)
  for (const _page of [1, 2, 3]) await list.loadMore()
  for (const _time of [1, 2]) {
    server.rows = change(server.rows)
    await list.loadMore()
  }
  while (!list.allLoaded) await list.loadMore()
  // Rows put in on top, from 101 on, may be missed and are left out. The list may also hold rows
  // that the server has lost, so it need not be equal.
  expect(list.rows).toEqual(expect.arrayContaining(server.rows.filter(({ id }) => id < 101)))
})

test('a server that knows no pages is not asked for ever', async () => {
  const { list, asked } = createList(2)
  for (const _ of [1, 2, 3]) {
    const loading = list.loadMore()
    asked.at(-1)?.answer(rowsFrom(1, 5))
    await loading
  }
  // The second answer repeats the first, and with no count from the server one repeat is enough to
  // end the list. The third loadMore asks nothing.
  expect(asked).toHaveLength(2)
  expect(list).toMatchObject({ allLoaded: true, rows: rowsFrom(1, 5) })
})

// With 5000 counted, one repeat might come from rows that moved, so it takes a second one to end
// the list. In the other case a count of 5 is less than the 10 rows reached by the second page and
// is dropped; otherwise the last page's count of 1 would look like rows taken out.
test.each<[string, (page: number) => { rows: Row[]; count: number }, number]>([
  ['ignores the page and counts more rows', () => ({ rows: rowsFrom(1, 5), count: 5000 }), 5],
  [
    'counts the rows of the page alone',
    (page) => {
      const rows = rowsFrom(1, 11).slice(5 * page, 5 * page + 5)
      return { rows, count: rows.length }
    },
    11,
  ],
])('a server that %s is asked three times', async (_, answer, rowCount) => {
  const asked: number[] = []
  const list = new PagedRows<Row>({
    rowKey: ({ id }) => id,
    pageSize: 5,
    firstPage: 0,
    query({ index, pageCounts }) {
      asked.push(index)
      const { rows, count } = answer(index)
      Object.assign(pageCounts, { row_count: count, page_count: Math.ceil(count / 5) })
      return Promise.resolve(rows)
    },
  })
  // A fixed number of tries lets a list that never ends fail in the comparison below instead of
  // running on.
  for (let tries = 0; tries < 10; tries += 1) await list.loadMore()
  expect(asked).toEqual([0, 1, 2])
  expect(list.rows).toEqual(rowsFrom(1, rowCount))
})

test('rows are chosen, put in and replaced by their keys', async () => {
  const { server, list } = createServer(5, 5)
  await list.loadMore()
  list.selection.enterMultiSelectMode()
  for (const id of [2, 3, 1]) list.selection.toggleRow(id)
  list.putRow({ id: 9 })
  list.putRow({ id: 3, name: 'new' })
  // Row 9 is new and raises the count from 5 to 6; row 3 is replaced in its place and leaves it.
  expect(list.pageCounts.row_count).toBe(6)
  expect(list.rows.map(({ id }) => id)).toEqual([9, 1, 2, 3, 4, 5])
  list.removeRows([2])
  // The order is that of choosing, 2, 3, 1, less the removed row, and row 3 comes in its new form.
  expect(list.selectedRows).toEqual([{ id: 3, name: 'new' }, { id: 1 }])

  server.rows = rowsFrom(3, 2)
  // A refresh starts with no counts, so the smaller total is not taken for rows that went
  // meanwhile, and the old rows are replaced whole.
  await list.refresh()
  expect(list.selection.mode).toBe(false)
  expect(list).toMatchObject({ rows: rowsFrom(3, 2), pageCounts: { row_count: 2, page_count: 1 } })
})
