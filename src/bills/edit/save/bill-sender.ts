import { listMaps, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { renewThumbnails } from '@/ui/attachments/thumbnail-version'
import { fetchRecord, type Bill } from '../../model/bill'
import { withBlocksBelow, type BillBlock } from '../../model/bill-block'
import { pathOf } from '../../model/module'
import type { SentRecords } from './carried-change'
import { buildSaveBody } from './save-body'
import { haveSameGuid, showsSame } from './touched'

/** So many of the newest records are looked through for the one that was just sent. */
const NEWEST = 10

const PAGE_SIZE = 100

/** So long a server may be at work on a save that nobody has waited for. In milliseconds. */
const LONGEST_SAVE = 60_000

/** Brings a bill to the server, and finds it there if it has got there without an answer. */
export class BillSender {
  /** What the last save has sent, if no answer came: the server may have it. */
  sent: SentRecords = new Map()
  /** When the user or the app has stopped waiting for the last save. */
  private leftAt = -LONGEST_SAVE
  /** Whether it has sent something that would be there twice. */
  private hasAdditions = false
  /** Records that were there before a new one that only its values tell from others: they can say the same. */
  private earlier: ReadonlySet<number> = new Set()
  private readonly session = currentSession()

  /** Whether the server may have more than it has told. */
  get isUnanswered() {
    return this.sent.size > 0
  }

  /** Whether the server may still be storing new records, so that it can't tell of them yet. */
  get mayGoOn() {
    return performance.now() - this.leftAt < LONGEST_SAVE && this.hasAdditions
  }

  /** Answers the id of the record that the server now has; that of a new one may still be unknown, and below 1. */
  async send(bill: Bill, signal?: AbortSignal) {
    const { module } = bill.model
    forgetWithdrawn(bill)
    const ownSave = module.buildOwnSave?.(bill)
    const { path, data } = ownSave ?? { path: pathOf(module, 'save'), data: buildSaveBody(bill) }
    const before = this.sent
    this.sent = new Map(bill.recordsToSave.map((row) => [row, { ...row.data }]))
    this.hasAdditions =
      bill.recordsToSave.some(({ isNew }) => isNew) ||
      withBlocksBelow(bill.blocks).some(hasNewFiles)
    try {
      const isNameless = bill.id < 1 && !textOf(bill.head?.data.recguid)
      if (isNameless && !before.size) {
        this.earlier = (await this.searchIds(bill).catch(debugLog)) ?? new Set()
      }
      const answer = await this.session.writeData(path, { data, signal })
      const key = listMaps(answer?.data).find(
        ({ name }) => textOf(name).toLowerCase() === module.fields.id,
      )
      const told = Number(key?.value) || bill.id
      // Some servers only tell that it is done, and nothing of a save that is the module's own.
      const isTold = ownSave || told > 0 || Object.keys(answer ?? {}).length > 0
      const id = answer && (isTold ? told : await this.findUntold(bill))
      if (id) {
        this.sent = new Map()
        this.leftAt = -LONGEST_SAVE
        if (withBlocksBelow(bill.blocks).some(hasOtherPictures)) renewThumbnails()
        dictionaryCache(this.session).renewRecords(module.module_id)
        return id
      }
      const message = translateKey('common.request_exception')
      throw new RequestError(message, { cause: new Error('the answer is empty') })
    } catch (error) {
      if (error instanceof RequestError && error.mayHaveArrived) this.markSent(bill)
      // A refusal tells nothing of what was sent before.
      else this.sent = before
      if (error instanceof RequestError && error.mayGoOn) this.leftAt = performance.now()
      throw error
    }
  }

  /** Looks for a new record that the server has accepted without a word. Where it can't be asked, its code counts. */
  private async findUntold(bill: Bill) {
    return (await this.findStoredId(bill).catch(debugLog)) ?? bill.id
  }

  /** What the user takes away from now on has to be deleted there, too. */
  private markSent({ blocks }: Bill) {
    for (const row of this.sent.keys()) row.mayBeStored = true
    const files = withBlocksBelow(blocks).flatMap((block) => block.files)
    for (const file of files) if (file.editState === 'added') file.mayBeStored = true
  }

  /** Answers the id of the record on the server; 0: a new one has not arrived; undefined: the server can't tell. */
  async findStoredId(bill: Bill): Promise<number | undefined> {
    if (bill.id > 0 || !this.isUnanswered) return Math.max(bill.id, 0)
    try {
      return await this.findNewRecord(bill)
    } catch (error) {
      // Not all records can be searched for.
      if (error instanceof RequestError && error.status === 404) return undefined
      throw error
    }
  }

  private async findNewRecord(bill: Bill) {
    const { model, head } = bill
    const { fields } = model.module
    const ids = await this.searchIds(bill)
    const newest = [...ids]
      .filter((id) => id !== bill.copiedFrom && !this.earlier.has(id))
      .toSorted((one, other) => other - one)
      .slice(0, NEWEST)
      .map((id) => fetchRecord(model.module, id, bill))
    const records = await Promise.all(newest)
    const stored = records.find((record) => record && head && this.isSent(head, record))
    return Number(stored?.[fields.id] ?? 0)
  }

  /** The ids of records with its number: the newest stand at one end of the list, whatever the server sorts it by. */
  private async searchIds({ model: { module }, head }: Bill) {
    const { module_id, quick_search_kind: query_kind, fields } = module
    // It is known as far as the asterisks.
    const sent = head && this.sent.get(head)
    const [value] = textOf(sent?.[fields.bill_no]).split('*')
    const pageCounts = { row_count: 0, page_count: 0 }
    const loadPage = (page_index: number) => {
      const data = { module_id, query_kind, value, page_size: PAGE_SIZE, page_index }
      return this.session.loadDataList(pathOf(module, 'quick-query'), { data, pageCounts })
    }
    const first = await loadPage(0)
    const last = Math.ceil(pageCounts.row_count / PAGE_SIZE) - 1
    // The very last one may hold but a few.
    const others = await Promise.all([last - 1, last].filter((index) => index > 0).map(loadPage))
    return new Set([first, ...others].flat().map((row) => Number(row[fields.id])))
  }

  /** Whether a stored record is what the last save has sent. */
  private isSent(head: RecordRowModel, record: JsonMap) {
    const sent = this.sent.get(head) ?? {}
    // The server writes names in any letter case.
    const stored = Object.fromEntries(
      Object.entries(record).map(([name, value]) => [name.toLowerCase(), value]),
    )
    const isSame = haveSameGuid(sent, stored)
    if (isSame !== undefined) return isSame
    // What nobody sees may have been filled in by the save itself.
    return (
      head.fields
        .filter(({ autoNumber, is_visible }) => !autoNumber && is_visible)
        // What it began with tells it from others as well, but for times: servers have their own clocks.
        .filter(
          ({ assigned, fieldType, definition }) =>
            assigned || (fieldType !== 'ftDateTime' && sent[definition.dataKey]),
        )
        .every(({ definition }) => showsSame(definition, sent, stored))
    )
  }
}

const hasNewFiles = ({ files, directories }: BillBlock) =>
  [...files, ...directories].some(({ editState }) => editState === 'added')

const hasOtherPictures = ({ files }: BillBlock) =>
  files.some(({ kind, editState }) => kind === 'picture' && editState !== 'unchanged')

/** What was taken away after a save that has not arrived: the server knows nothing of it. */
function forgetWithdrawn({ blocks }: Bill) {
  for (const { table, files } of withBlocksBelow(blocks)) {
    for (const id of table.removedRows.keys()) if (id < 1) table.removedRows.delete(id)
    for (const file of files) {
      if (file.mayBeStored && file.editState === 'removed') file.editState = 'dropped'
    }
  }
}
