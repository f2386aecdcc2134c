import { formatDateTimeText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { asQuestion, translateKey, withinSentence } from '@/core/translations'
import { showFullText } from '@/forms/display/full-text'
import { showTextInputSheet } from '@/ui/dialogs'
import { DetailRows } from '../rows/detail-rows'

/** A list shows only how a comment begins. */
export const showComment = ({ comments }: JsonMap) =>
  showFullText(translateKey('customer.annotation_content'), textOf(comments))

/** What people say about a record. Each is one text, for which a sheet will do. */
export class CommentRows extends DetailRows {
  override get additionsTitle() {
    return translateKey('customer.add_comments')
  }

  override get mayClear() {
    return false
  }

  protected override get mayCopy() {
    return false
  }

  /** Whoever may work with the record may say something. */
  protected override get mayChange() {
    return !this.edited.isReadOnly
  }

  protected override async add() {
    const comments = await this.askForComment()
    if (!comments) return
    const signed = signature()
    this.block.addRecord({ ...signed, createtime: signed.edittime, comments }, this.parent)
  }

  protected override async openRow(row: JsonMap) {
    if (!this.mayChange) return showComment(row)
    const before = textOf(row.comments)
    const comments = await this.askForComment(before)
    // The sheet answers without the blanks around a text.
    if (!comments || comments === before.trim()) return
    await this.changeFields(row, { ...signature(), comments })
  }

  private askForComment(initialText = '') {
    const discardQuestion = asQuestion(
      translateKey('customer.the_editorial_content_has_changed') +
        translateKey('public.comma') +
        withinSentence(translateKey('customer.whether_to_cancel')),
    )
    const options = { initialText, minimumLines: 6, maximumLength: 500, discardQuestion }
    return showTextInputSheet(translateKey('customer.annotation_content'), options)
  }
}

function signature() {
  const { userName, personal_name } = currentSession()
  return { opcode: userName, opname: personal_name, edittime: formatDateTimeText(new Date()) }
}
