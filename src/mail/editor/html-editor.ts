import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { compressImageForUpload, toCommonPicture } from '@/core/transfers/pictures'
import { fileTypeOf } from '@/platform/file-types'
import { isComposingKey } from '@/ui/form-items/composing-key'
import { tryOperation } from '@/ui/overlay/run-operation'
import { theme } from '@/ui/theme'
import { showPaper, showTurnedColours } from '../html/night-colours'
import { dissolveStyleSheets } from '../html/quotable-html'
import { mailPage, sanitizeMailHtml } from '../html/safe-html'
import { htmlToPlainText } from '../record/mail-body'
import { keepCursor, putCursorBehind, textBefore } from './cursor'
import { markQuotation } from './quotation'

/** What can be switched on for the text at the cursor. */
export const textStyles = [
  'bold',
  'italic',
  'underline',
  'strikeThrough',
  'insertUnorderedList',
  'insertOrderedList',
] as const

type EditorCommand =
  | (typeof textStyles)[number]
  | 'foreColor'
  | 'forwardDelete'
  | 'insertHTML'
  | 'insertLineBreak'
  | 'insertNewlineInQuotedContent'
  | 'insertParagraph'
  | 'redo'
  | 'styleWithCSS'
  | 'undo'

/** What a picture takes of it at most; photos are several times as wide. */
const PAGE_WIDTH = 600

export const emptyLine = '<div>&nbsp;</div>'

/** Travels with the mail, too; to the last blank as other clients write it, so that theirs is found again. */
const mailStyle = `blockquote {
  font: normal helvetica, sans-serif;
  margin-top: 10px;
  margin-bottom: 10px;
  margin-left: 20px;
  padding-left: 15px;
  border-left: 3px solid #ccc;
}\n\n  `

/** The body of a mail while it is written, in a page of its own within a frame. */
export class HtmlEditor extends Model {
  /** What the frame shows at first. */
  page = ''
  /** The styles of the text at the cursor. */
  active: readonly string[] = []
  /** Counts them. */
  changes = 0
  private content = ''
  private root: HTMLElement | undefined
  /** What stood before the cursor in the page before: where it still does, one goes on there. */
  private written = ''
  /** What whole replacements have taken away, and what undoing them has. */
  private readonly past: string[] = []
  private readonly future: string[] = []
  /** What stood there before the browser began to undo it. */
  private latest: string | undefined
  /** WebKit announces what a command does as if the user did it. */
  private isCommanding = false
  /** What the places of each name hold, and held before: undoing must not bring that back. */
  private readonly places = new Map<string, { value: string; before: Set<string> }>()

  constructor(html = '') {
    super()
    this.setEditorContent(html)
  }

  /** Replaces everything that was written. Undoing brings it back. */
  replaceContent(html: string) {
    this.past.push(this.getEditorInnerHtml())
    this.future.length = 0
    this.setEditorContent(html)
  }

  /** Begins anew: the browser forgets what could be undone. */
  setEditorContent(html: string) {
    this.changes += 1
    this.show(html)
  }

  /** The frame has the colours of the theme with which it has loaded its page. */
  repaint() {
    this.show(this.getEditorInnerHtml())
  }

  private show(html: string) {
    // A mail that was written here brings the style along.
    this.content = sanitizeMailHtml(html, (body) => {
      for (const sheet of body.querySelectorAll('style')) {
        if (sheet.textContent === mailStyle) sheet.remove()
      }
    })
    const selection = this.root?.ownerDocument.getSelection()
    this.written = selection ? textBefore(selection) : ''
    this.root = undefined
    const page = mailPage({ id: 'editor', style: mailStyle + editorStyle, body: this.content })
    // The same page again would not load anew, and nobody would hear of what is typed into it.
    this.page = `${page}<!-- ${this.changes} -->`
  }

  getEditorInnerHtml() {
    return this.root?.innerHTML ?? this.content
  }

  /** The body as a document of its own: so it is stored and sent. */
  getEditorDocumentHtml() {
    return `<!DOCTYPE html>
<html>
<head>
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<meta http-equiv="content-type" content="text/html;charset=utf-8">
<style>${mailStyle}</style>
</head>
<body>${this.getEditorInnerHtml()}</body>
</html>`
  }

  focus() {
    this.root?.focus()
  }

  runEditorCommand(command: EditorCommand, value?: string) {
    const page = this.root?.ownerDocument
    this.focus()
    if (page) showPaper(page)
    const isStep = command === 'undo' || command === 'redo'
    const canRedo = page?.queryCommandEnabled('redo') ?? false
    if (command === 'undo' && !canRedo) this.latest = this.getEditorInnerHtml()
    if (isStep && !page?.queryCommandEnabled(command)) this.step(command, canRedo)
    else if (page && isList(command)) keepCursor(page, () => page.execCommand(command))
    else page?.execCommand(command, false, value)
    this.followSelection()
  }

  /** Beyond what the browser remembers. */
  private step(command: 'undo' | 'redo', canRedo: boolean) {
    const { past, future } = this
    const [from, to] = command === 'undo' ? [past, future] : [future, past]
    const content = from.pop()
    if (content === undefined) return
    // With its page the browser forgets what it could have brought back.
    if (canRedo && this.latest !== undefined) to.push(this.latest)
    to.push(this.getEditorInnerHtml())
    this.setEditorContent(content)
  }

  /** Writes a value into the places that wait for it or hold an earlier one; what the user wrote there stays. */
  fillPlaces(name: string, value: string, earlier: string) {
    const before = this.places.get(name)?.before ?? new Set([''])
    this.places.set(name, { value, before: before.add(earlier) })
    this.showPlaces()
  }

  private showPlaces() {
    for (const [name, { value, before }] of this.places) {
      for (const place of this.root?.querySelectorAll(`.${name}`) ?? []) {
        if (before.has(place.textContent)) place.textContent = value
      }
    }
  }

  async insertPictures(files: Iterable<File>) {
    for (const file of files) {
      // Some systems know no type for the photos of phones.
      const type = file.type || fileTypeOf(file.name)
      if (!type?.startsWith('image/')) continue
      const insert = async () => {
        const picture = await compressImageForUpload(await toCommonPicture(file))
        const address = await dataUrlOf(picture)
        const width = Math.min(await widthOf(address), PAGE_WIDTH)
        const size = width ? ` width="${width}"` : ''
        this.runEditorCommand('insertHTML', `<img src="${address}"${size}>`)
      }
      // One that can't be read keeps back no other.
      await tryOperation(insert, { failed: file.name })
    }
  }

  /** The frame has loaded the page. */
  attach(page: Document, root: HTMLElement) {
    this.root = root
    root.contentEditable = 'true'
    root.role = 'textbox'
    this.showPlaces()
    putCursorBehind(this.written, page)
    page.execCommand('styleWithCSS', false, 'true')
    page.addEventListener('selectionchange', () => this.followSelection())
    page.addEventListener('click', (event) => event.preventDefault())
    root.addEventListener('click', () => goBeforeBlank(page))
    root.addEventListener('keydown', (event) => this.breakLine(event))
    root.addEventListener('beforeinput', (event) => this.beginParagraph(event))
    const showColours = theme.brightness === 'dark' ? showTurnedColours(page, root) : () => {}
    showColours()
    root.addEventListener('input', (event) => {
      this.changes += 1
      showColours()
      if ((event as InputEvent).inputType?.startsWith('history')) return this.showPlaces()
      this.future.length = 0
      this.latest = undefined
    })
    root.addEventListener('keydown', (event) => this.undoByKey(event))
    root.addEventListener('paste', (event) => this.paste(event))
    root.addEventListener('drop', (event) => event.preventDefault())
  }

  private undoByKey(event: KeyboardEvent) {
    if (!event.ctrlKey && !event.metaKey) return
    const key = event.key.toLowerCase()
    if (key !== 'z' && key !== 'y') return
    event.preventDefault()
    this.runEditorCommand(key === 'z' && !event.shiftKey ? 'undo' : 'redo')
  }

  private breakLine(event: KeyboardEvent) {
    // Within a list it begins the next entry; a word that is still composed would be doubled or lost on Android.
    const isComposing = event.isComposing || isComposingKey(event)
    if (event.key !== 'Enter' || isComposing || this.active.some(isList)) return
    event.preventDefault()
    this.runEditorCommand('insertLineBreak')
  }

  /**
   * Opens a quotation at the cursor, so that one can answer in between; the browser leaves its tables whole. The blank of an
   * empty line stays behind: with it no entry of a list would be empty, and so the last one.
   */
  private beginParagraph(event: InputEvent) {
    if (event.inputType !== 'insertParagraph' || this.isCommanding) return
    const isQuoted = markQuotation(this.root)
    if (!isQuoted && !isBeforeBlank(this.root?.ownerDocument)) return
    event.preventDefault()
    this.isCommanding = true
    if (!isQuoted) this.runEditorCommand('forwardDelete')
    this.runEditorCommand(isQuoted ? 'insertNewlineInQuotedContent' : 'insertParagraph')
    this.isCommanding = false
  }

  private paste(event: ClipboardEvent) {
    const files = [...(event.clipboardData?.files ?? [])]
    const html = event.clipboardData?.getData('text/html')
    if (!html && !files.length) return
    event.preventDefault()
    // A picture brings HTML that shows it only where it comes from; a table brings a picture of itself.
    if (html && (!files.length || htmlToPlainText(html))) {
      this.runEditorCommand('insertHTML', withLineBelow(cleanPastedHtml(html)))
    } else void this.insertPictures(files)
  }

  private followSelection() {
    const page = this.root?.ownerDocument
    this.active = textStyles.filter((style) => page?.queryCommandState(style))
  }
}

/** An empty line holds a blank, after which all that is written there would be indented. */
function goBeforeBlank(page: Document) {
  const selection = page.getSelection()
  const place = selection?.anchorNode
  if (selection?.isCollapsed && place?.nodeValue === '\u00a0') selection.collapse(place, 0)
}

/** Whether only the blank of an empty line follows the cursor. */
function isBeforeBlank(page: Document | undefined) {
  const selection = page?.getSelection()
  const after = selection?.anchorNode?.nodeValue?.slice(selection.anchorOffset)
  return !!selection?.isCollapsed && after === '\u00a0'
}

function isList(style: string) {
  return style.endsWith('List')
}

/** What is written or inserted after a table would stand in its last cell. */
export function withLineBelow(html: string) {
  return html.replace(/<\/table>(?:\s|<\/\w+>)*$/i, `$&${emptyLine}`)
}

/** Office programs bring their own styles, comments and pictures that lie on their machine. */
function cleanPastedHtml(html: string) {
  const page = new DOMParser().parseFromString(sanitizeMailHtml(html), 'text/html')
  // Without its lines a table's numbers would run together.
  dissolveStyleSheets(page)
  for (const element of page.querySelectorAll('img[src^="file:"]')) element.remove()
  for (const element of page.querySelectorAll<HTMLElement>('[style], [class], [lang]')) {
    element.removeAttribute('class')
    element.removeAttribute('lang')
    const kept = [...keptStyles].flatMap((name) => {
      const value = element.style.getPropertyValue(name)
      return value ? [`${name}: ${value}`] : []
    })
    if (kept.length) element.setAttribute('style', kept.join('; '))
    else element.removeAttribute('style')
  }
  return page.body.innerHTML
}

const keptStyles = [
  'color',
  'background-color',
  'font-weight',
  'font-style',
  'text-decoration',
  'text-align',
  'border-top',
  'border-right',
  'border-bottom',
  'border-left',
  'border-collapse',
  'width',
]

/** Stays out of the mail. A template's place for the recipient's name must not look as if it had been forgotten. */
const editorStyle = `#editor { min-height: 300px; outline: 0; }
span[class^='zarn_']:empty::before { content: '…'; }`

/** 0 for one that can't be shown, or has no size. */
async function widthOf(address: string) {
  const picture = new Image()
  picture.src = address
  await picture.decode().catch(debugLog)
  return picture.naturalWidth
}

function dataUrlOf(file: File) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(`${reader.result}`))
    reader.addEventListener('error', () => reject(reader.error ?? new Error(file.name)))
    reader.readAsDataURL(file)
  })
}
