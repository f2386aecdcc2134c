/*
 * Works out where files or a text from another app can go, and carries out the choice.
 * listShareTargets filters by rights and content, and the caller then runs the save of one target.
 * Each save reports through settle which files found a place; those it doesn't name are still the
 * caller's to offer.
 */
import type { Bill } from '@/bills/model/bill'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { PicturesPart } from '@/bills/product-images/pictures-part'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { asExclamation, translateKey } from '@/core/translations'
import { fileLibrary } from '@/files/file-library'
import type { LibraryFile } from '@/files/library-file'
import { escapeHtml } from '@/mail/compose/templates/placeholders'
import { findFolderForNew } from '@/modules/product/product-actions'
import { fileNewProduct } from '@/modules/product/product-head'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { hasModuleRight, openModulePage } from '@/bills/registry/module-handlers'
import { showSuccessToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { mayWriteMail } from '../quick-actions/quick-actions'

const NEW = -1

/** Takes away files that have found their place. */
type Settle = (files: readonly File[]) => void

export interface ShareTarget {
  title: string
  icon: string
  save(files: readonly File[], settle: Settle): Promise<void>
}

/** What the signed-in user can do with what another app has handed over. A text can only begin a mail. */
export function listShareTargets(files: readonly File[], text = ''): ShareTarget[] {
  const session = currentSession()
  // every is true for an empty list, so the length check keeps a mere text from counting as
  // images.
  const areImages = files.length > 0 && files.every(({ type }) => type.startsWith('image/'))
  const mail = {
    title: 'shared.save_new_mail',
    icon: 'email',
    // The text is bound here, while the files come from the call: by then they may be fewer than
    // when the list was made.
    save: (files: readonly File[], settle: Settle) => saveAsMail(files, text, settle),
  }
  const library = { title: 'shared.save_file_library', icon: 'folder', save: saveToFileLibrary }
  const product = { title: 'shared.save_new_product', icon: 'folder', save: saveAsProduct }
  return [
    ...(mayWriteMail() ? [mail] : []),
    ...(files.length && hasModuleRight(session, moduleIds.file) ? [library] : []),
    ...(hasModuleRight(session, moduleIds.product) && areImages ? [product] : []),
  ]
}

async function saveAsMail(files: readonly File[], text: string, settle: Settle) {
  // The body is taken as HTML, so a "less than" sign in the shared text must be escaped or it
  // could begin a tag.
  await pages.push('/mail/compose', { files, body: escapeHtml(text) })
  settle(files)
}

async function saveToFileLibrary(files: readonly File[], settle: Settle) {
  const directory = await fileLibrary().pickOpenDirectory()
  // Whoever picks no directory keeps his files, as settle isn't called.
  if (!directory?.id) return
  const added: File[] = []
  const keep = (_entry: LibraryFile, file: File) => void added.push(file)
  if (await fileLibrary().uploadFiles(directory.id, files, keep)) {
    showSuccessToast(asExclamation(translateKey('public.operation_success')))
  }
  // Runs after an incomplete upload as well: if two of three files were reported to keep, those
  // two are settled and the third stays.
  settle(added)
}

async function saveAsProduct(files: readonly File[], settle: Settle) {
  const type = await findFolderForNew()
  const { edit } = billModuleEntry(moduleIds.product).routes
  if (!type || !edit) return
  // Stays empty until the pictures are in, so a product without a block for pictures settles no
  // file.
  let placed: readonly File[] = []
  const fill = ({ head, blocks }: Bill) => {
    if (!head) return
    fileNewProduct(head, type)
    const pictures = blocks.find(({ type }) => type.isBesideFields)
    const adding = pictures && new PicturesPart(pictures).addInOrder(files)
    // saveAfter ties the saving to the pictures, so that placed is filled by the time
    // onRecordSaved hands it on.
    if (adding) head.saveAfter(adding.then((added) => (placed = added)))
  }
  // Settling hangs on the saved record: leaving the edit page without saving gives no file away.
  const opener = { onRowsChanged() {}, onRecordSaved: () => settle(placed) }
  await openModulePage(edit, new BillEditRouteArgs(NEW, opener, { fill }))
}
