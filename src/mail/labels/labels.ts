import { listMaps, textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showTextInputSheet } from '@/ui/dialogs'
import { waitForResult } from '@/ui/overlay/run-operation'
import { showOptionPickerSheet } from '@/ui/sheets'

/**
 * Lets the user label mails with one of the company's words or with his own, or take the label off again; undefined when he
 * did neither.
 */
export async function pickMailLabel(initialText = ''): Promise<string | undefined> {
  const notes = await waitForResult(async ({ signal }) =>
    listMaps(await currentSession().getPostDataList('mail/subject-notes', { signal })),
  )
  if (!notes) return undefined
  const names = notes.map(({ notename }) => textOf(notename))
  const title = translateKey('mail.enter_label_content')
  const allowEmpty = initialText !== ''
  if (!names.length) {
    const options = { initialText, maximumLength: 1024, allowEmpty }
    return (await showTextInputSheet(title, options))?.trim()
  }
  const none = translateKey('common.clear')
  const options = allowEmpty ? [...names, none] : names
  const label = await showOptionPickerSheet(options, { title, allowTyping: true })
  return label === none ? '' : label?.trim()
}
