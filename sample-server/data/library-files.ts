/*
 * Fills the sample library on loading: company directories first, then those of single users and
 * customers, then trays and deleted files. Everything passes through `add`, which numbers the
 * entries and appends them to one shared array. `addFile` also registers the content in
 * `libraryContents` under the guid of the entry, which is the link between an entry and its bytes.
 * Ids follow from the order of the calls, so an entry put in between shifts the ids of all later
 * ones.
 */
import { formatDateTime } from '../texts.ts'
import { customers } from './customers.ts'
import { contents, priceList } from './library-contents.ts'
import { products } from './products.ts'
import { Random } from './random.ts'

/**
 * The numbers stored in `kind`; `addDirectory` takes the names instead.
 */
export const fileKinds = { companyDirectory: 0, ownDirectory: 1, file: 2 }

/** A file or a directory of the company's library. */
export interface LibraryEntry {
  id: number
  /** 0 at the top. */
  parent_id: number
  kind: number
  name: string
  /**
   * 0 where no customer is concerned; files take it over from their directory.
   */
  customer_id: number
  /** Codes of users. */
  owner: string
  creator: string
  editor: string
  file_date: string
  edited_at: string
  note: string
  /**
   * Key into `libraryContents`; empty for directories.
   */
  guid: string
  /**
   * In bytes, and it must equal the length of what `libraryContents` returns for the guid.
   * Directories have 0.
   */
  size: number
  /**
   * Empty unless the entry is deleted; set together with `deletedAt`.
   */
  deletedBy: string
  deletedAt: string
  /** Lies there in place of a directory: what colleagues have sent, or what the owner has sent to them. */
  tray?: 'inbox' | 'quick'
  /** With whom a directory is shared. */
  sharedWith?: string[]
  /** Others may add to the directory. */
  isOpen?: boolean
}

/** The contents by their guids; the long ones are made when somebody wants them. */
export const libraryContents = new Map<string, () => Buffer>()

const hour = 3_600_000
const random = new Random(701)
const entries: LibraryEntry[] = []

/**
 * The given values are spread last and so win over the defaults, even a key that is explicitly
 * undefined. The id is the position in `entries` plus one, which stays unique only while nothing
 * is removed from the array.
 */
function add(values: Partial<LibraryEntry> & { name: string; owner: string }): LibraryEntry {
  const made = Date.now() - random.between(1, 9000) * hour
  const { owner } = values
  const entry = {
    id: entries.length + 1,
    parent_id: 0,
    kind: fileKinds.file,
    customer_id: 0,
    creator: owner,
    editor: owner,
    file_date: formatDateTime(made),
    edited_at: formatDateTime(made + random.between(0, 20) * hour),
    note: '',
    guid: '',
    size: 0,
    deletedBy: '',
    deletedAt: '',
    ...values,
  }
  entries.push(entry)
  return entry
}

function addFile(
  parent: LibraryEntry | undefined,
  name: string,
  values: Partial<LibraryEntry> = {},
) {
  // Splits at the last dot: "3 月小结.txt" gives the title "3 月小结" and the type "txt". The type must
  // be a key of `contents`; with any other, the call in the next line throws and the module fails
  // to load.
  const [, title = '', type = ''] = /(.*)\.(\w+)$/.exec(name) ?? []
  const content = contents[type as keyof typeof contents](title)
  // The same number that `add` is about to give as the id, so nothing may be added in between. The
  // first file follows one directory and becomes library-2.
  const guid = `library-${entries.length + 1}`
  // Made at once because its size is needed below. Every call returns the same buffer, so whoever
  // gets it must not write to it.
  libraryContents.set(guid, () => content)
  // A file belongs to the owner of its directory; without a directory it lies at the top and
  // belongs to demo, unless `values` says otherwise.
  const owner = parent?.owner ?? 'demo'
  const { id: parent_id = 0, customer_id = 0 } = parent ?? {}
  return add({ name, owner, parent_id, customer_id, guid, size: content.length, ...values })
}

const addDirectory = (
  name: string,
  owner: string,
  kind: 'companyDirectory' | 'ownDirectory',
  values: Partial<LibraryEntry> = {},
) => add({ name, owner, kind: fileKinds[kind], ...values })

function makeCompanyDirectories() {
  const rules = addDirectory('公司制度', 'boss', 'companyDirectory')
  for (const name of ['考勤制度', '报销制度', '出差管理办法', '信息安全须知', '客户资料保密规定']) {
    addFile(rules, `${name}.pdf`, { note: '全体员工' })
  }
  const templates = addDirectory('单据模板', 'boss', 'companyDirectory', { isOpen: true })
  for (const name of ['形式发票', '装箱单', '商业发票', '产地证申请', '验货报告', '报关委托书']) {
    addFile(templates, `${name}.txt`)
  }
  const catalogue = addDirectory('产品资料', 'boss', 'companyDirectory', { isOpen: true })
  const line = priceList(1)
  const lines = 120_000
  // Not made through `addFile`, which would build the whole text on loading. The size is
  // calculated instead: 65 bytes a line times 120,000 lines are 7,800,000 bytes.
  libraryContents.set('price-list', () => Buffer.from(priceList(lines)))
  add({
    name: '全部产品价格表.csv',
    owner: 'boss',
    parent_id: catalogue.id,
    guid: 'price-list',
    size: line.length * lines,
  })
  for (const product of products.slice(0, 60)) {
    const directory = addDirectory(product.name.zh, 'boss', 'companyDirectory', {
      parent_id: catalogue.id,
      isOpen: true,
    })
    addFile(directory, `${product.code} 产品图.png`)
    addFile(directory, `${product.code} specification.pdf`)
  }
}

function makeOwnDirectories() {
  for (const owner of ['demo', 'linyue', 'buyer', 'caijing']) {
    const photos = addDirectory('验货照片', owner, 'ownDirectory')
    for (let number = 1; number <= 12; number += 1) {
      // Gives IMG_2407 to IMG_2484. These titles all have eight characters, so they all show the
      // same picture.
      addFile(photos, `IMG_${2400 + number * 7}.png`)
    }
    const notes = addDirectory('工作记录', owner, 'ownDirectory')
    for (let month = 1; month <= 12; month += 1) addFile(notes, `${month} 月小结.txt`)
  }
  for (const { id, shortName, owner } of customers(30)) {
    const directory = addDirectory(shortName, owner, 'ownDirectory', { customer_id: id })
    addFile(directory, 'Artwork.png')
    addFile(directory, 'Price list.csv')
  }
  const shipping = addDirectory('出运文件', 'linyue', 'ownDirectory', {
    sharedWith: ['demo', 'caijing'],
    isOpen: true,
  })
  for (const name of ['提单确认件.pdf', '船期表.csv', '唛头.png']) addFile(shipping, name)
  const quotes = addDirectory('供应商报价', 'buyer', 'ownDirectory', { sharedWith: ['demo'] })
  for (const name of ['不锈钢锅具报价.csv', '园艺工具报价.csv']) addFile(quotes, name)
}

function makeTrays() {
  // Spread into what a colleague has sent: the owner stays demo, while creator and editor are
  // linyue.
  const from = { creator: 'linyue', editor: 'linyue' }
  addFile(undefined, '展会客户名单.csv', { ...from, tray: 'inbox', note: '请跟进前五家' })
  addFile(undefined, '样品照片.png', { ...from, tray: 'inbox' })
  addFile(undefined, '周会纪要.txt', { tray: 'quick' })
  const deletedAt = formatDateTime(Date.now() - 30 * hour)
  for (const name of ['旧价格表.csv', '重复的照片.png']) {
    addFile(undefined, name, { deletedBy: 'demo', deletedAt })
  }
}

// These calls must stay below the constants they use: `addDirectory`, `entries` and `random` do
// not exist before their lines have run.
makeCompanyDirectories()
makeOwnDirectories()
makeTrays()

/**
 * The same array, not a copy; it is read-only just for the type checker.
 */
export const libraryFiles: readonly LibraryEntry[] = entries
