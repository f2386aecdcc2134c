import type { Bill } from '@/bills/model/bill'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { PicturesPart } from '@/bills/product-images/pictures-part'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { pickProductType } from '@/dict/product-types'
import { fileLibrary } from '@/files/file-library'
import { escapeHtml } from '@/mail/compose/templates/placeholders'
import { fileNewProduct } from '@/modules/product/product-head'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { hasModuleRight, openModulePage } from '@/bills/registry/module-handlers'
import { showInfoToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { mayWriteMail } from '../quick-actions/quick-actions'

const NEW = -1

interface ShareTarget {
  title: string
  icon: string
  /** Answers whether the files need not be shown any longer. */
  save(files: readonly File[]): Promise<boolean>
}

/** What the signed-in user can do with what another app has handed over. A text can only begin a mail. */
export function listShareTargets(files: readonly File[], text = ''): ShareTarget[] {
  const session = currentSession()
  const areImages = files.length > 0 && files.every(({ type }) => type.startsWith('image/'))
  const mail = {
    title: 'shared.save_new_mail',
    icon: 'email',
    save: (files: readonly File[]) => saveAsMail(files, text),
  }
  const library = { title: 'shared.save_file_library', icon: 'folder', save: saveToFileLibrary }
  const product = { title: 'shared.save_new_product', icon: 'folder', save: saveAsProduct }
  return [
    ...(mayWriteMail() ? [mail] : []),
    ...(files.length && hasModuleRight(session, moduleIds.file) ? [library] : []),
    ...(hasModuleRight(session, moduleIds.product) && areImages ? [product] : []),
  ]
}

async function saveAsMail(files: readonly File[], text: string) {
  await pages.push('/mail/compose', { files, body: escapeHtml(text) })
  return true
}

async function saveToFileLibrary(files: readonly File[]) {
  const directory = await fileLibrary().pickOpenDirectory()
  if (!directory?.id || !(await fileLibrary().uploadFiles(directory.id, files))) return false
  showInfoToast(`${translateKey('public.operation_success')}！`)
  return true
}

async function saveAsProduct(files: readonly File[]) {
  const type = await pickProductType({ mode: 'smOrdinary' })
  const { edit } = billModuleEntry(moduleIds.product).routes
  if (!type || !edit) return false
  const fill = ({ head, blocks }: Bill) => {
    if (head) fileNewProduct(head, type)
    const pictures = blocks.find(({ kind }) => kind.look === 'product_pictures')
    if (pictures) void new PicturesPart(pictures).addInOrder(files)
  }
  await openModulePage(edit, new BillEditRouteArgs(NEW, undefined, { fill }))
  // A saved product shows above the files, and who has not saved it can still put them elsewhere.
  return false
}
