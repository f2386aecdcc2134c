/*
 * Keeps databases, preferences and files in the memory of the test process. Importing the module
 * is enough: it installs the engine and registers the mocks, which then answer in place of the
 * plugins. What is written stays until the module is loaded anew, so tests that share it also
 * share their data. Files lie in one flat map under directory and path, and a folder exists only
 * as the beginning of such keys.
 */
import { vi } from 'vitest'
import { installSqliteEngine } from '@/platform/sqlite'
import type { SqliteEngine } from '@/platform/sqlite/engine'

// What the device keeps, in memory: Node has neither a phone's plugins nor a browser's storage.

let starting: Promise<SqliteEngine> | undefined
installSqliteEngine(async (call) => {
  const { callEngine, SqliteEngine } = await import('@/platform/sqlite/engine')
  // The promise is kept, not the finished engine, so calls that come in during the start wait for
  // the same engine and do not start a second one.
  starting ??= SqliteEngine.start()
  return callEngine(await starting, call)
})

vi.mock('@capacitor/preferences', () => {
  const values = new Map<string, string>()
  return {
    Preferences: {
      get: async ({ key }: { key: string }) => ({ value: values.get(key) ?? null }),
      set: async ({ key, value }: { key: string; value: string }) => void values.set(key, value),
      remove: async ({ key }: { key: string }) => void values.delete(key),
      keys: async () => ({ keys: [...values.keys()] }),
    },
  }
})

// The factory runs when the plugin is first imported, and the class further down must have been
// defined by then.
vi.mock('@capacitor/filesystem', () => ({
  Directory: { Data: 'DATA', Library: 'LIBRARY', Temporary: 'TEMPORARY' },
  Filesystem: new MemoryFilesystem(),
}))

interface Place {
  directory: string
  path: string
}

/** Phones exchange bytes as base64 texts, browsers as blobs; what was written so is read so. */
class MemoryFilesystem {
  private readonly files = new Map<string, { data: Blob | Buffer<ArrayBuffer>; mtime: number }>()

  async readFile(place: Place) {
    const { data } = this.file(place)
    return { data: data instanceof Blob ? data : data.toString('base64') }
  }

  async writeFile({ data, ...place }: Place & { data: string | Blob }) {
    const content = data instanceof Blob ? data : Buffer.from(data, 'base64')
    this.files.set(keyOf(place), { data: content, mtime: Date.now() })
  }

  async appendFile({ data, ...place }: Place & { data: string }) {
    // Appending to a file that does not exist creates it.
    const before = this.files.get(keyOf(place))?.data ?? Buffer.alloc(0)
    if (before instanceof Blob) throw new Error('A blob cannot be appended to')
    const content = Buffer.concat([before, Buffer.from(data, 'base64')])
    this.files.set(keyOf(place), { data: content, mtime: Date.now() })
  }

  async stat(place: Place) {
    // Looks the entry up in the list of its parent, so folders are found as well: "log/a/b.txt"
    // lists "log/a" and searches it for "b.txt".
    const parent = { ...place, path: place.path.split('/').slice(0, -1).join('/') }
    const { files } = await this.readdir(parent)
    const found = files.find(({ name }) => name === place.path.split('/').at(-1))
    if (!found) throw new Error('Entry does not exist')
    return found
  }

  async readdir(place: Place) {
    // The slash at the end keeps "log" from also matching "logs/x".
    const start = place.path ? `${keyOf(place)}/` : `${place.directory}/`
    const below = [...this.files].filter(([key]) => key.startsWith(start))
    const entries = below.map(([key, { data, mtime }]) => {
      const [name = '', ...rest] = key.slice(start.length).split('/')
      if (rest.length) return { name, type: 'directory', size: 0, mtime }
      return { name, type: 'file', size: data instanceof Blob ? data.size : data.length, mtime }
    })
    // Each file below a folder yields an entry for that folder; the map leaves one for each name,
    // with the time of the last.
    return { files: [...new Map(entries.map((entry) => [entry.name, entry])).values()] }
  }

  async deleteFile(place: Place) {
    // Called for its error alone: deleting a missing file must fail.
    this.file(place)
    this.files.delete(keyOf(place))
  }

  async rmdir(place: Place) {
    // A map allows deletion while its keys are being walked. A folder without files is no error.
    for (const key of this.files.keys()) {
      if (key.startsWith(`${keyOf(place)}/`)) this.files.delete(key)
    }
  }

  async rename({ from, to, directory }: { from: string; to: string; directory: string }) {
    // Both checks come before the first change, so a refused renaming leaves the files as they
    // were.
    const file = this.file({ directory, path: from })
    if (this.files.has(keyOf({ directory, path: to }))) throw new Error('The file is there already')
    this.files.set(keyOf({ directory, path: to }), file)
    this.files.delete(keyOf({ directory, path: from }))
  }

  async getUri(place: Place) {
    return { uri: `file:///${keyOf(place)}` }
  }

  private file(place: Place) {
    const file = this.files.get(keyOf(place))
    if (!file) throw new Error('File does not exist')
    return file
  }
}

function keyOf({ directory, path }: Place) {
  return `${directory}/${path}`
}
