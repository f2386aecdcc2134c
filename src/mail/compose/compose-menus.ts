/*
 * Offers the actions of a compose page as menus and pickers, and writes what the user picks back
 * into that page. The bar's last entry opens a grid whose entries depend on the page's state at
 * that moment. A picker that yields nothing leaves the page's value as it was. The page holds all
 * the state; the menus keep none between calls.
 */
import { translateKey } from '@/core/translations'
import { openUserPicker } from '@/dict/users'
import { chooseFiles } from '@/ui/attachments'
import { showActionGrid } from '@/ui/menus/action-grid'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showWarningToast } from '@/ui/overlay'
import { tryOperation } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import { openSelectionSheet } from '@/ui/sheets'
import { pickMailLabel } from '../labels/labels'
import type { MailComposePage } from './compose-page'

const MEGABYTE = 1024 * 1024
/** By `atta_limit_type`: what becomes of a file that is too large. */
const REFUSED = 1
/**
 * The user is told, but the file is attached all the same.
 */
const WARNED = 2

/** What the page of a mail that is being written offers besides writing. */
export class ComposeMenus {
  constructor(private readonly page: MailComposePage) {}

  get bar(): ActionMenuEntry[] {
    const { page } = this
    return [
      entry('mail.save', 'save', () => page.save()),
      entry('mail.sign', 'draw', () => page.editor.showSignaturePicker()),
      entry('mail.empty', 'delete', () => page.editor.clear()),
      entry('public.operate', 'more_horiz', () => this.showOperations()),
    ]
  }

  /**
   * The page's flags are read once, as the grid opens, so a caption tells what a tap will undo or
   * add. `canSend` is false until the page has loaded.
   */
  private showOperations() {
    const { page } = this
    const { showCc, showBcc, showInternalForward, editor } = page
    return showActionGrid([
      entry(showCc ? 'mail.cancel_cc' : 'mail.cc', 'content_copy', () => page.toggleCopy('cc')),
      entry(showBcc ? 'mail.cancel_bcc' : 'mail.bcc', 'content_copy', () => page.toggleCopy('bcc')),
      entry(
        showInternalForward ? 'mail.cancel_internal_forwarding' : 'mail.internal_forwarding',
        'people',
        () => page.toggleInternalForward(),
      ),
      entry('mail.insert_template', 'article', () => editor.showTemplatePicker()),
      entry('mail.insert_product', 'inventory_2', () => editor.showProductTemplatePicker()),
      ...(page.isNew ? [{ ...entry('mail.label', '', () => this.label()), image: 'tag' }] : []),
      ...(page.canSend
        ? [entry('mail.send_by_server', 'cloud_upload', () => page.sendByServer())]
        : []),
    ])
  }

  /**
   * `??` lets an empty label through as a choice; null or undefined keeps the present one.
   */
  private async label() {
    this.page.note = (await pickMailLabel(this.page.note)) ?? this.page.note
  }

  async pickAccount() {
    const { page } = this
    const options = page.accounts.map(({ id, email_addr, is_use }) => ({
      key: `${id}`,
      text: email_addr ?? '',
      disabled: is_use === false,
    }))
    if (!options.length) return showWarningToast(translateKey('mail.email_not_configured'))
    const title = translateKey('mail.sender')
    const initialKeys = `${page.sendingAccount?.id}`
    const chosen = await openSelectionSheet(options, { title, initialKeys })
    // Without a choice the key is undefined, which equals no id text, so the present account
    // stays.
    page.sendingAccount =
      page.accounts.find(({ id }) => `${id}` === chosen?.key) ?? page.sendingAccount
  }

  async pickColleagues() {
    const users = await openUserPicker({
      title: translateKey('mail.internal_mail_forwarding'),
      multiple: true,
      allowEmpty: true,
      selection: this.page.colleagues,
    })
    // An empty list is a valid answer and takes all colleagues off.
    this.page.colleagues = users ?? this.page.colleagues
  }

  async addAttachments() {
    const files = await chooseFiles({
      multiple: true,
      extraSource: {
        title: translateKey('mail.select_from_file_library'),
        choose: () => pages.push<File[]>('/file', { picking: true }),
      },
    })
    for (const file of files) this.addComposeAttachment(file)
  }

  /**
   * No limit, zero or a negative one lets any size pass. With a limit of 2, a file of 2,097,152
   * bytes still fits and one byte more is too large. An oversized file under any other limit type
   * is attached without a toast.
   */
  private addComposeAttachment(file: File) {
    const { page } = this
    const { atta_size_limit: limit, atta_limit_type: type } = page.rules ?? {}
    const isTooLarge = !!limit && limit > 0 && file.size > limit * MEGABYTE
    if (isTooLarge && (type === REFUSED || type === WARNED)) {
      const exceeds = translateKey('mail.attachment_size_exceeds')
      showWarningToast(`${exceeds} ${limit}(M) ${translateKey('mail.limits')}`)
    }
    if (!isTooLarge || type !== REFUSED) page.files = [...page.files, file]
  }
}

/**
 * The async wrapper turns a synchronous throw into a rejection, so `tryOperation` receives both
 * kinds of failure as a promise.
 */
const entry = (title: string, icon: string, action: () => unknown) =>
  menuEntry(title, icon, () => tryOperation(async () => action()))
