import { parseDateTimeValue } from '@/core/dates'
import { isJsonMap, isTrue, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { addressOfFile } from '@/core/transfers/uploads'
import { uploadKinds, type AttachmentKind } from '@/ui/attachments/attachment-file'
import { BillFile } from '../model/bill-file'
import type { BillBlock } from '../model/bill-block'
import { filesModuleOf } from '../model/module'
import { FileDirectory } from '../model/file-directory'

/**
 * Gets the files and directories of a part that consists of them, or those of a row of the part above. What the user has
 * done to them meanwhile stays.
 */
export async function loadFiles(block: BillBlock, row?: JsonMap) {
  const { bill, files, directories } = block
  const rec_guid = block.guidOf(row)
  if (bill.id <= 0) return addPresetDirectories(block, rec_guid)
  const { fileKind = 'file' } = block.type
  const isFiles = fileKind === 'file'
  const module_id = filesModuleOf(bill.model.module)
  const data = { module_id, catalog_id: block.catalog_id, bill_id: bill.id }
  const [storedFiles, storedDirectories] = await Promise.all([
    bill.session.loadDataList('customize/attachment', {
      data: { ...data, file_type: isFiles ? 1 : 2, is_third: !!rec_guid },
    }),
    isFiles
      ? bill.session.loadDataList('customize/directory', { data: { ...data, rec_guid } })
      : [],
  ])
  const newest = storedDirectories.map(parseFileDirectory)
  const former = directories.filter(({ id }) => id > 0)
  takeUp(directories, newest, rec_guid)
  const stored = storedFiles.map((file) => parseAttachmentFile(file, kindOf(file) ?? fileKind))
  takeUp(files, stored, rec_guid)
  block.hasGotFiles = true
  // All are found before any is moved: one directory may have taken the name of another.
  const moves = directories.flatMap((directory) => {
    const hasSameId = ({ id }: FileDirectory) => id === directory.id
    const added = former.find(hasSameId)?.findAdded(files) ?? []
    const leftBehind = directory.findLeftBehind(stored, newest.find(hasSameId)?.dirname)
    return [...leftBehind, ...added].map((file) => ({ file, directory }))
  })
  for (const { file, directory } of moves) file.catalog = directory.dirname
}

interface Kept<Item> {
  readonly id: number | undefined
  readonly rec_guid: string | undefined
  readonly editState: string
  /** Tells it apart before the server has given it an id. */
  isSameAs(item: Item): boolean
  readonly mayBeStored?: boolean
  markAttachmentRemoved?(): void
}

/**
 * Puts what the server has in the place of what was got before. `rec_guid`: only what belongs to that row. `keyOf`: by what
 * the server knows it.
 */
export function takeUp<Item extends Kept<Item>>(
  items: Item[],
  stored: readonly Item[],
  rec_guid: string,
  keyOf: (item: Item) => unknown = ({ id }) => id,
) {
  const isAsked = (item: Item) => !rec_guid || item.rec_guid === rec_guid
  const known = new Map(items.filter(isAsked).map((item) => [keyOf(item), item]))
  // Taken away after a save that got no answer.
  const withdrawn = items.filter((item) => item.mayBeStored && item.editState === 'removed')
  const current = stored.filter(isAsked).map((item) => {
    if (withdrawn.some((one) => one.isSameAs(item))) item.markAttachmentRemoved?.()
    const before = known.get(keyOf(item))
    return before && before.editState !== 'unchanged' ? before : item
  })
  // One that was added is here by now if a save has reached the server without an answer. What the user has taken away
  // or renamed leaves its name to others.
  const hasArrived = (item: Item) =>
    current.some((one) => one === item || (one.editState === 'unchanged' && item.isSameAs(one)))
  const others = items.filter(
    (item) => !isAsked(item) || (item.editState === 'added' && !hasArrived(item)),
  )
  items.splice(0, Infinity, ...current, ...others)
}

/** Those that the form wants in each new record. */
export function addPresetDirectories({ entry, directories }: BillBlock, rec_guid = '') {
  const names = isJsonMap(entry.attribute) ? entry.attribute.default_directory : undefined
  const isBegun = directories.some((directory) => directory.rec_guid === rec_guid)
  if (isBegun || !Array.isArray(names)) return
  const texts = names.map((name) => textOf(isJsonMap(name) ? name.dirname : name)).filter(Boolean)
  directories.push(...texts.map((name) => new FileDirectory(name, 'preset', rec_guid)))
}

function parseFileDirectory({ filedirid, dirname, recguid }: JsonMap) {
  return new FileDirectory(textOf(dirname), 'unchanged', textOf(recguid).trim(), Number(filedirid))
}

/** By the number that the server has for them. */
const kinds: Readonly<Record<string, AttachmentKind>> = { 0: 'picture', 1: 'file', 2: 'picture' }

/** Missing where the server doesn't tell. */
const kindOf = ({ filetype, type }: JsonMap) => kinds[textOf(filetype ?? type)]

export function parseAttachmentFile(row: JsonMap, kind: AttachmentKind) {
  if (row.fileguid !== undefined) return parseDesktopFile(row, kind)
  const session = currentSession()
  const guid = textOf(row.guid)
  const url = textOf(row.url) || addressOfFile(uploadKinds[kind], guid)
  return new BillFile(kind, {
    id: Number(row.id),
    catalog_id: Number(row.catalog_id ?? 0),
    guid,
    url: session.resolveServerUrl(url),
    thumb_url: session.resolveServerUrl(textOf(row.thumb_url) || url),
    name: textOf(row.name),
    suffix: textOf(row.suffix),
    remark: textOf(row.remark),
    rec_guid: textOf(row.rec_guid).trim(),
    size: Number(row.size ?? 0),
    created_by: textOf(row.created_by),
    edited_by: textOf(row.edited_by),
    file_date: parseDateTimeValue(row.file_date),
    edited_at: parseDateTimeValue(row.edited_at),
    default: isTrue(row.default),
    catalog: textOf(row.catalog),
  })
}

/** Some servers tell of files as they do to the desktop program. */
const parseDesktopFile = (row: JsonMap, kind: AttachmentKind) =>
  new BillFile(kind, {
    id: Number(row.id),
    catalog_id: Number(row.catalogid ?? 0),
    guid: textOf(row.fileguid),
    rec_guid: textOf(row.recguid).trim(),
    ...readDesktopFile(row),
  })

/** What such a row says of the file itself. */
export function readDesktopFile(row: JsonMap): Partial<BillFile> {
  const place = `${textOf(row.filetype)}/${textOf(row.fileguid)}`
  const address = (known: unknown, folder: string) =>
    currentSession().resolveServerUrl(textOf(known) || `/file/${folder}/${place}`)
  return {
    url: address(row.url, 'download'),
    thumb_url: address(row.thumb_url, 'thumb'),
    name: textOf(row.filename),
    suffix: textOf(row.filesuffix),
    remark: textOf(row.remark),
    size: Number(row.filesize ?? 0),
    file_date: parseDateTimeValue(row.filedate),
    edited_at: parseDateTimeValue(row.editdate),
    created_by: textOf(row.opcode),
    edited_by: textOf(row.editcode),
    default: isTrue(row.isdefault),
    catalog: textOf(row.catalog),
  }
}
