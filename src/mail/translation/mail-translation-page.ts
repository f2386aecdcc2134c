import { deployment } from '@/core/deployment'
import { isJsonMap, parseJsonMap, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { sendHttp } from '@/platform/http'
import { showErrorToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { htmlToPlainText, loadMailBodyText } from '../record/mail-body'
import type { MailRecord } from '../record/mail-record'

/** The service gets the text in its address, which can't be of any length. Whole lines come first, then whole words. */
const pieces = /[^]{1,600}(?:\n|$)|[^]{1,600}(?<=[\s。！？])|[^]{1,600}/gu

/** The text of a mail beside its translation, or the text alone where no translation comes. */
export class MailTranslationPage extends Page {
  source = ''
  translated = ''

  constructor(private readonly mail: MailRecord) {
    super()
  }

  protected override async load() {
    this.source = htmlToPlainText(await loadMailBodyText(this.mail, this.signal))
    try {
      const texts: string[] = []
      for (const [piece] of this.source.matchAll(pieces)) {
        const text = piece.trimEnd()
        // Before a long link stand only blanks, and a service may refuse those.
        if (text) texts.push(await this.translate(text))
        texts.push(piece.slice(text.length))
      }
      this.translated = texts.join('')
    } catch (error) {
      if (this.closed) return
      debugLog(error)
      showErrorToast(translateKey('mail.translation_failed'))
      this.translated = this.source
    }
  }

  private async translate(text: string) {
    const server = deployment.translationUrl || currentSession().resolveServerUrl('/')
    const url = new URL('/translate', server)
    url.search = `${new URLSearchParams({ doctype: 'json', type: 'AUTO', i: text })}`
    const response = await sendHttp({ method: 'GET', url: url.href, signal: this.signal })
    const answer = response.status === 200 ? parseJsonMap(response.text()) : undefined
    if (answer?.errorCode !== 0) throw new Error(translateKey('mail.translation_failed'))
    const results: unknown[] = Array.isArray(answer.translateResult) ? answer.translateResult : []
    const texts = results.map((result) =>
      [result]
        .flat()
        .filter(isJsonMap)
        .map(({ tgt }) => textOf(tgt)),
    )
    return joinLines(text, texts)
  }
}

/** Some services answer line by line, and leave out the breaks and the empty lines. */
function joinLines(source: string, results: readonly (readonly string[])[]) {
  const lines = source.split('\n')
  const written = lines.filter((line) => line.trim())
  const translated = [results.map((texts) => texts.join('')), results.flat()]
    .map((texts) => texts.filter((text) => text.trim()))
    .find((texts) => texts.length === written.length)
  if (!translated) return results.flat().join('')
  const next = translated.values()
  return lines.map((line) => (line.trim() ? next.next().value?.trimEnd() : line)).join('\n')
}
