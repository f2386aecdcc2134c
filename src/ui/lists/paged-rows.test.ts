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
  const asked: (PageRequest & {
    answer: (rows?: Row[]) => void
    fail: (error: Error) => void
  })[] = []
  const list = new PagedRows<Row>({
    rowKey: ({ id }) => id,
    pageSize,
    query: (page) =>
      new Promise((answer, fail) => {
        asked.push({ ...page, answer, fail })
      }),
  })
  return { list, asked }
}

test('pages follow each other until one is not full', async () => {
  const { list, asked } = createList()
  const first = list.loadMore()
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
  expect(list.rows).toEqual([{ id: 1 }, { id: 2, name: 'new' }, { id: 3 }])
})

test('an answer that comes after a newer question changes nothing', async () => {
  const { list, asked } = createList()
  const loads = [list.loadMore(), list.refresh(), list.refresh()]
  expect(asked.map(({ index, signal }) => [index, signal.aborted])).toEqual([
    [1, true],
    [1, true],
    [1, false],
  ])
  asked[2]?.answer([{ id: 3 }])
  asked[0]?.answer(rowsFrom(100, 50))
  asked[1]?.fail(new Error('cancelled'))
  await Promise.all(loads)
  expect(list).toMatchObject({ loading: undefined, error: '', allLoaded: true })
  expect(list.rows).toEqual([{ id: 3 }])
})

test('a failed page can be asked for again; a failed refresh leaves no old rows', async () => {
  const { list, asked } = createList(2)
  const answer = async (loading: Promise<void>, rows: Row[] | Error) => {
    if (rows instanceof Error) asked.at(-1)?.fail(rows)
    else asked.at(-1)?.answer(rows)
    await loading
  }
  await answer(list.loadMore(), rowsFrom(1, 2))
  await answer(list.loadMore(), new Error('No connection'))
  expect(list).toMatchObject({ error: 'No connection', allLoaded: false })
  expect(list.rows).toHaveLength(2)
  await answer(list.loadMore(), rowsFrom(3, 2))
  expect(list.error).toBe('')
  expect(list.rows).toHaveLength(4)

  const refresh = list.refresh()
  expect(list.rows).toHaveLength(4)
  await answer(refresh, new Error('No connection'))
  expect(list.rows).toEqual([])
  await answer(list.loadMore(), [{ id: 9 }])
  expect(asked.map(({ index }) => index)).toEqual([1, 2, 2, 1, 1])
  expect(list.rows).toEqual([{ id: 9 }])
})
