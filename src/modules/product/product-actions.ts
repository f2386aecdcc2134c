import { editModes } from '@/core/edit-modes'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { RecordListener } from '@/bills/model/route-args'
import { isLive } from '@/bills/model/standing'
import { hasUserRight } from '@/bills/rights'
import { readSystemOption } from '@/dict/system-options'
import { pickProductType } from '@/dict/product-types'
import type { ProductType, TypeKind } from '@/dict/product-types/product-type'
import { getProductTypeOfProduct } from '@/dict/product-types/product-type-tree'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorToast, showWarningToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { openModulePage } from '@/bills/registry/module-handlers'

const FOLDER_RIGHT_OPTION = 50143
/** Which boxes there are besides the folders: 1 for shopping, 2 for tasks, 3 both. */
export const BOXES_OPTION = 501141

const rights = { mail: 50108, activate: 50134, file: 50174 }
/** What one must hold to change what a folder holds. */
const folderRights: Partial<Record<TypeKind, number>> = {
  tkCompany: 50145,
  tkOwner: 50146,
  tkCustomer: 50147,
  tkTask: 0,
  tkShop: 0,
}
const realFolders: readonly (TypeKind | undefined)[] = ['tkCompany', 'tkOwner', 'tkShare']

/** Products are listed there wherever they lie: only the server knows which. */
const mixedBoxes: readonly TypeKind[] = ['tkRecently', 'tkAudit', 'tkQuery', 'tkCustomerType']

/** Whether it is a folder, and not a box or the trash. */
const isFiled = (folder: ProductType | undefined) => realFolders.includes(folder?.typeKind)

/** Whether products lie in it beside their folders. */
export const isBox = (place: ProductType | undefined) =>
  place?.typeKind === 'tkShop' || place?.typeKind === 'tkTask'

/** A company keeps products that it no longer sells. */
export const isActive = ({ productactive }: JsonMap) => ['', '0'].includes(textOf(productactive))

export const mayChangeFolder = (folder: ProductType | undefined) =>
  hasUserRight(folder && folderRights[folder.typeKind])

const newProductRights: Partial<Record<TypeKind, number>> = { tkCompany: 50104, tkOwner: 50105 }

/** New products are filed at once: only a folder can take them, and no box. */
export const mayAddTo = (folder: ProductType | undefined) =>
  !!folder?.productTypeId &&
  (folder.typeKind === 'tkShare'
    ? folder.canInsert
    : hasUserRight(newProductRights[folder.typeKind]))

const mayAddAnywhere = () => Object.values(newProductRights).some((right) => hasUserRight(right))

/** The list that everybody begins with holds products of all folders: a new one can be filed in any that takes it. */
export const mayAddFrom = (place: ProductType | undefined) =>
  place?.typeKind === 'tkRecently' ? mayAddAnywhere() : mayAddTo(place)

/** A copy lies beside the original, also where lists and searches don't tell in which folder that is. */
export const mayCopyFrom = (place: ProductType | undefined) =>
  !place || mixedBoxes.includes(place.typeKind) ? mayAddAnywhere() : mayAddTo(place)

/** Where a new product is filed: in the folder that is open, or in one that the user chooses. */
export async function findFolderForNew(open?: ProductType) {
  if (mayAddTo(open)) return open
  const folder = await pickProductType({ mode: 'smOrdinary' })
  if (!folder || mayAddTo(folder)) return folder
  showErrorToast(translateKey('shared.folder_closed'))
  return undefined
}

/** What can be done with one product, in a list and on its page. */
export class ProductActions {
  private readonly session = currentSession()
  private readonly id: number

  constructor(
    private readonly product: JsonMap,
    /** The folder or box in which the user has found it. */
    private readonly folder: ProductType | undefined,
    private readonly listener: RecordListener,
    private readonly isFound: boolean,
    /** What shows the folder or box: on the product's own page the list below. */
    private readonly list: RecordListener | undefined = listener,
  ) {
    this.id = Number(product.productid)
  }

  /** Those that the user may use. */
  async load(): Promise<ActionMenuEntry[]> {
    if (!isLive(this.product)) {
      return [menuEntry('file.reduction', 'restore_from_trash', () => this.restoreProduct())]
    }
    const [folderRight, boxes] = await Promise.all(
      [FOLDER_RIGHT_OPTION, BOXES_OPTION].map(readSystemOption),
    )
    const isInFolder = isFiled(this.folder)
    const mayFile =
      folderRight === 1 ? hasUserRight(rights.file) : isInFolder && mayChangeFolder(this.folder)
    const offered: [boolean, ActionMenuEntry][] = [
      [
        hasUserRight(rights.mail),
        menuEntry('customer.send_email', 'email', () => this.sendByMail()),
      ],
      [
        isInFolder && (boxes === 2 || boxes === 3),
        menuEntry('product.add_to_task_box', 'playlist_add', () => this.addToTaskBox()),
      ],
      [
        isInFolder && (boxes === 1 || boxes === 3),
        menuEntry('product.add_to_cart', 'add_shopping_cart', () =>
          this.putIntoBox('shop', 'added'),
        ),
      ],
      [
        (isInFolder || this.isFound) && hasUserRight(rights.activate),
        isActive(this.product)
          ? menuEntry('product.disable_product', 'block', () => this.setProductActive(false))
          : menuEntry('product.activate_the_product', 'check_circle', () =>
              this.setProductActive(true),
            ),
      ],
      [
        mayFile,
        menuEntry('file.transfer_directory', 'drive_file_move', () => this.moveProductToType()),
      ],
    ]
    return offered.flatMap(([isOffered, action]) => (isOffered ? action : []))
  }

  /** Takes it out of the task box or the shopping box that shows it; false where it lies in a folder. */
  async removeFromBox() {
    const box = this.folder?.typeKind
    if (box === 'tkShop') await this.putIntoBox('shop', 'removed')
    else if (box === 'tkTask') await this.putIntoBox('task', 'removed', this.folder?.productTypeId)
    else return false
    return true
  }

  private async sendByMail() {
    const spec_id = Number(this.product.productspecid ?? 0)
    if (spec_id > 0) await openModulePage('/mail/compose', { spec_id })
    else showWarningToast(`${translateKey('product.not_exist')}!`)
  }

  private async addToTaskBox() {
    const box = await pickProductType({ mode: 'smTask' })
    if (box) await this.putIntoBox('task', 'added', box.productTypeId)
  }

  private putIntoBox(box: 'shop' | 'task', mode: 'added' | 'removed', taskBox?: number) {
    const place = box === 'shop' ? { op_code: this.session.userName } : { itype_id: taskBox }
    const data = { edit_mode: editModes[mode], product_id: [this.id], ...place }
    return this.run(`product/${box}`, data, () => {
      if (mode === 'removed') this.leaveList()
    })
  }

  private setProductActive(isActive: boolean) {
    const active = isActive ? '0' : '1'
    return this.run('product/active', { product_id: this.id, active }, () =>
      this.listener.onRecordSaved(this.id, { productactive: active }),
    )
  }

  private async moveProductToType() {
    const target = await pickProductType({ mode: 'smOrdinary' })
    if (!target) return
    const { userName, personal_name } = this.session
    const oldtypeid = this.place?.productTypeId || (await this.findFolderId())
    if (oldtypeid === undefined) return
    const data = {
      productids: `${this.id}`,
      oldtypeid,
      newtypeid: target.productTypeId,
      opcode: userName,
      opname: personal_name,
    }
    await this.run('product/trans-product', data, () => this.leaveList())
  }

  /** 0 where the server doesn't tell. */
  private findFolderId() {
    return waitForResult(async () => (await getProductTypeOfProduct(this.id))?.productTypeId ?? 0)
  }

  private restoreProduct() {
    return this.run('product/restore', { product_id: [this.id] }, () => this.leaveList())
  }

  /** Where it lies, as far as the list that shows it tells. */
  private get place() {
    const { folder } = this
    return folder && !mixedBoxes.includes(folder.typeKind) ? folder : undefined
  }

  private leaveList() {
    const { place, list, listener, id } = this
    if (place) list?.onRowsChanged([id], { removed: true })
    if (!place || list !== listener) listener.onRowsChanged([id], {})
  }

  private run(path: string, data: JsonMap, follow: () => void) {
    const texts = {
      done: translateKey('common.success'),
      failed: translateKey('common.failed'),
      unanswered: translateKey('common.may_be_done'),
      recheck: () => this.listener.onRowsChanged([this.id], {}),
    }
    return runOperation(async () => {
      const isDone = await this.session.postForResult(path, data)
      if (isDone) follow()
      return isDone
    }, texts)
  }
}
