import { listMaps, textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showTextInputSheet } from '@/ui/dialogs'
import { prepareOperation } from '@/ui/overlay/run-operation'
import { showOptionPickerSheet } from '@/ui/sheets'

/** Lets the user label mails with one of the company's words or with his own; undefined when he did not. */
export async function pickMailLabel(initialText = ''): Promise<string | undefined> {
  const notes = await prepareOperation(async ({ signal }) =>
    listMaps(await currentSession().getPostDataList('mail/subject-notes', { signal })),
  )
  if (!notes) return undefined
  const names = notes.map(({ notename }) => textOf(notename))
  const title = translateKey('mail.enter_label_content')
  const label = names.length
    ? await showOptionPickerSheet(names, { title, allowTyping: true })
    : await showTextInputSheet(title, { initialText, maximumLength: 1024 })
  return label?.trim()
}
