/*
 * Drives the app's SQLite module in a real browser and checks that rows outlast a reload, a
 * crashed page, closed file handles and a damaged file. A Vite server hands the sources to blank
 * pages, whose code imports the module; the tests send only SQL texts and get rows back. Tables a
 * and b get their rows in pairs, one transaction for each pair, so equal counts show that no
 * transaction was kept by half.
 */
import { expect, test, type BrowserContext, type Page } from '@playwright/test'
import { createServer, type ViteDevServer } from 'vite'

// The databases as a browser keeps them; the rest of their behaviour is tested in memory.

// One server for all.
test.describe.configure({ mode: 'default' })
let server: ViteDevServer

test.beforeAll(async () => {
  server = await createServer({
    cacheDir: '.cache/vite-storage',
    optimizeDeps: { noDiscovery: true },
    server: { host: '127.0.0.1', port: 0, hmr: false, watch: null },
  })
  await server.listen()
})
test.afterAll(() => server.close())

/** A page of the app's origin with nothing on it. */
async function openPage(context: BrowserContext) {
  const page = await context.newPage()
  // The request is answered here, so the page has the server's origin, and with it its modules and
  // storage, but runs none of the app's own code.
  await page.route('**/blank', (route) => route.fulfill({ contentType: 'text/html', body: '' }))
  await page.goto(`${server.resolvedUrls?.local[0]}blank`)
  return page
}

/** Runs statements in one transaction after the other; answers the rows of the query that follows. */
function work(page: Page, batches: string[][], query: string) {
  return page.evaluate(
    async ({ batches, query }) => {
      const address = '/src/platform/sqlite/index.ts'
      const { openSqlite } = (await import(address)) as typeof import('../src/platform/sqlite')
      const database = await openSqlite('test', { version: 1 })
      // A batch starts only when the one before it is done, so a page that dies in between has
      // written the first batches and not the later ones.
      for (const batch of batches) await database.batch(batch.map((sql) => [sql]))
      return database.query(query)
    },
    { batches, query },
  )
}

const tables = [['create table if not exists a (n)', 'create table if not exists b (n)']]
const inserts = (count: number) =>
  Array.from({ length: count }, () => ['insert into a values (1)', 'insert into b values (1)'])
const counts = 'select (select count(*) from a) a, (select count(*) from b) b'

test('two pages work side by side, and a reload keeps what they wrote', async ({ context }) => {
  const pages = [await openPage(context), await openPage(context)]
  // Both pages create the tables, which "if not exists" allows, and add 30 rows each: 60 in all.
  await Promise.all(pages.map((page) => work(page, [...tables, ...inserts(30)], counts)))
  await pages[0]?.reload()
  for (const page of pages) expect(await work(page, [], counts)).toEqual([{ a: 60, b: 60 }])
})

test('a page that dies while it writes leaves whole transactions', async ({ context }) => {
  const dying = await openPage(context)
  await work(dying, tables, counts)
  // Not awaited, as the page must still be writing when it crashes. A run that got to its end
  // would give rows instead of "died", and the test would fail.
  const writing = work(dying, inserts(100_000), counts).catch(() => 'died')
  const page = await openPage(context)
  const written = async () => (await work(page, [], counts))[0]?.a
  // Rows that the second page can see prove that the first has begun to commit.
  await expect.poll(written, { timeout: 20_000 }).toBeGreaterThan(0)
  await dying.goto('chrome://crash').catch(() => {})
  expect(await writing).toBe('died')

  const [left] = await work(page, [], counts)
  expect(left?.a).toBe(left?.b)
  expect(await work(page, inserts(1), 'pragma integrity_check')).toEqual([
    { integrity_check: 'ok' },
  ])
})

test('files that the system closes under the page are opened anew', async ({ context }) => {
  const page = await openPage(context)
  await work(page, [...tables, ...inserts(3)], counts)
  await page.workers()[0]?.evaluate(() => {
    const closed = () => {
      throw new DOMException('The file is closed', 'InvalidStateError')
    }
    // Methods replaced on the prototype also reach handles that are open already. The 3 rows from
    // before and the 1 after must make 4: none lost, none written twice.
    Object.assign(FileSystemSyncAccessHandle.prototype, { read: closed, write: closed })
  })
  expect(await work(page, inserts(1), counts)).toEqual([{ a: 4, b: 4 }])
})

test('a damaged file gives way to a new one', async ({ context }) => {
  const page = await openPage(context)
  await work(page, [...tables, ...inserts(1)], counts)
  // The reload ends the page's hold on its files; while a sync access handle is open, no other
  // writer gets at them.
  await page.reload()
  const damaged = await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    const pool = await root.getDirectoryHandle('.erp-databases')
    let count = 0
    for await (const file of (await pool.getDirectoryHandle('.opaque')).values()) {
      if (!(file instanceof FileSystemFileHandle) || (await file.getFile()).size <= 4096) continue
      // Without the existing data the file would start out empty, and its first 4096 bytes would
      // be lost as well.
      const writer = await file.createWritable({ keepExistingData: true })
      // The first 4096 bytes belong to the pool.
      await writer.write({ type: 'write', position: 4096, data: new Uint8Array(3000).fill(77) })
      await writer.close()
      count++
    }
    return count
  })
  expect(damaged).toBeGreaterThan(0)
  expect(await work(page, tables, counts)).toEqual([{ a: 0, b: 0 }])
})
