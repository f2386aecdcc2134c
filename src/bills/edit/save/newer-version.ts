import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../../model/bill'
import type { BillBlock } from '../../model/bill-block'
import {
  changedFiles,
  guidsOfChangedFiles,
  isAsReceived,
  isTouched,
  touchedPairs,
  touchedRows,
} from './touched'

/** Gets the newer version of what the user has changed: the record, and the tables that he has written in. */
export async function loadTouched(from: Bill, to: Bill) {
  const touched = from.blocks.filter(isTouched)
  await Promise.all([
    to.loadForEditing(touched.map(({ name }) => name)),
    loadBelow(from.blocks, to.blocks),
  ])
}

/** `above`: the part whose records they belong to. */
async function loadBelow(
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  above?: BillBlock,
): Promise<unknown> {
  return Promise.all(
    touchedPairs(from, to).map(([block, target]) =>
      Promise.all([
        loadChangedRecords(block, target),
        carryFiles(block, target, above),
        loadBelow(block.childBlocks, target.childBlocks, block),
      ]),
    ),
  )
}

/** What belongs to the records of another part comes only when somebody looks at it. */
async function loadChangedRecords(block: BillBlock, target: BillBlock) {
  const { table, link, above } = block
  if (!link) return
  const changed = [...touchedRows(block), ...table.removedRows.values()]
  const owners = [...new Set(changed.map(({ data }) => data[link.field]))]
  const stored = owners.filter((owner) => !(Number(owner) < 1))
  if (stored.length < owners.length) {
    // A new record may be there by now, under a key of its own.
    await target.above?.load()
    const others = [...(target.above?.table.rows ?? [])].filter(
      ([id]) => !above?.table.rows.has(id),
    )
    stored.push(...others.map(([, { data }]) => data[link.parentField]))
  }
  await Promise.all(stored.map((owner) => target.load({ [link.parentField]: owner })))
}

/** Those that the server has by now are known by their guids. */
async function carryFiles(block: BillBlock, target: BillBlock, above?: BillBlock) {
  const { files, directories } = changedFiles(block)
  target.files.push(...files)
  target.directories.push(...directories)
  await Promise.all(
    [...guidsOfChangedFiles(block)].map((guid) =>
      block.type.loadFiles?.(
        target,
        guid ? above?.recordsOf().find((record) => block.guidOf(record) === guid) : undefined,
      ),
    ),
  )
}

/** Whether somebody has changed the record or its touched tables since the user got them, himself included. */
export function hasNews(from: Bill, to: Bill) {
  return !isAsReceived(from.head, to.head) || haveNews(from.blocks, to.blocks)
}

const haveNews = (from: readonly BillBlock[], to: readonly BillBlock[]): boolean =>
  touchedPairs(from, to).some(
    ([block, target]) =>
      hasOtherRows(block, target) ||
      hasOtherFiles(block, target) ||
      haveNews(block.childBlocks, target.childBlocks),
  )

function hasOtherRows(block: BillBlock, { table: target }: BillBlock) {
  const { table, above } = block
  const known = new Map([...table.removedRows, ...table.rows])
  const touched = new Set([...touchedRows(block), ...table.removedRows.values()])
  const isOther = ([id, row]: [number, RecordRowModel]) => !isAsReceived(known.get(id), row)
  // What belongs to rows that nobody has touched was not asked for again.
  const isMissed = ([id, row]: [number, RecordRowModel]) =>
    id > 0 && !target.rows.has(id) && (!above || touched.has(row))
  return [...target.rows].some(isOther) || [...known].some(isMissed)
}

function hasOtherFiles(block: BillBlock, target: BillBlock) {
  const { files, directories } = changedFiles(block)
  return (
    // What others have done to some can change what has to be saved of them.
    changedFiles(target).files.length > files.length ||
    files.some((file) => !target.files.includes(file)) ||
    directories.some((directory) => !target.directories.includes(directory))
  )
}
