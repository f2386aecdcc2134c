import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { DetailRows } from '@/bills/edit/row-sections/detail-rows'
import { currentTime } from '@/bills/edit/trade-rules'
import type { BillBlock } from '@/bills/model/bill'
import type { BlockKind } from '@/bills/model/block-kind'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { showTextInputSheet } from '@/ui/dialogs'

/** Each is one text, for which a sheet will do. */
class CommentRows extends DetailRows {
  override get mayClear() {
    return false
  }

  protected override get mayCopy() {
    return false
  }

  /** Whoever may work with the customer may say something. */
  protected override get mayChange() {
    return !this.page.isReadOnly
  }

  protected override async add() {
    const comments = await this.askForComment()
    if (comments) {
      const createtime = currentTime()
      this.block.addRecord({ ...signature(), createtime, comments }, this.parent)
    }
  }

  protected override async openRow(row: JsonMap) {
    if (!this.mayChange) return
    const before = textOf(row.comments)
    const comments = await this.askForComment(before)
    if (!comments || comments === before) return
    for (const [name, value] of Object.entries({ ...signature(), comments })) {
      await this.changeField(row, name, value)
    }
  }

  private askForComment(initialText = '') {
    const options = { initialText, minimumLines: 6, maximumLength: 500 }
    return showTextInputSheet(this.block.caption_detail, options)
  }
}

function signature() {
  const { userName, personal_name } = currentSession()
  return { opcode: userName, opname: personal_name, edittime: currentTime() }
}

/** What colleagues say to a contact record. */
export const contactComments: BlockKind = {
  look: 'comments',
  path: 'customer/get-contact-info-comment',
  query: (_block, record) => ({ bill_id: Number(record?.id ?? 0), module_id: 100 }),
  link: { field: 'custcontactid', parentField: 'id' },
  detailRoute: '/Spec/view',
  editedRows: CommentRows,
  buildPayload,
}

function buildPayload({ name, table }: BillBlock, parent?: RecordRowModel): JsonMap {
  const isOfParent = ({ data }: RecordRowModel) => Number(data.custcontactid) === parent?.recordId
  const changed = [...table.rows.values()].filter((row) => row.isModified && isOfParent(row))
  const removed = [...table.removedRows.values()].filter(isOfParent)
  const entries = [
    ...changed.map(({ recordId: id, isNew, data }) => {
      const { custcontactid, opcode, opname, createtime, edittime, comments } = data
      const texts = { opcode, opname, createtime, edittime, comments, status: '0' }
      return toEntry(isNew ? 1 : 2, { id, custcontactid, ...texts })
    }),
    ...removed.map(({ recordId: id }) =>
      toEntry(3, { id, ...(parent?.isModified && { status: '1' }) }),
    ),
  ]
  return entries.length ? { [name]: entries } : {}
}

const toEntry = (edit_mode: number, fields: JsonMap) => ({
  edit_mode,
  fields: { ...fields, edit_mode },
})
