import { textOf, type JsonMap } from '@/core/json'
import { localizeServerText, translateKey, withVerb } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readSystemOption } from '@/dict/system-options'
import { takeVisible } from '@/ui/attachments'
import type { AttachmentFile } from '@/ui/attachments/attachment-file'
import { showErrorToast, showWarningToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import type { SheetOption } from '@/ui/sheets'
import { takeUp } from '../attachments/stored-files'
import { addFiles, uploadFiles } from '../attachments/uploads'
import type { BillBlock } from '../model/bill-block'
import { productImageFromMap, ProductPicture } from './product-picture'

const TYPES = 'DictProductImageType'
const SPECIFICATION_PICTURES_OPTION = 3
const IN_THIS_BILL = -1

type Place = Pick<ProductPicture, 'imagetype' | 'productid' | 'recguid'>

/** Room for one picture. */
interface PictureSlot {
  caption: string
  picture: ProductPicture | undefined
  /** What a picture becomes that is put here; missing where it belongs to the product and not to the bill. */
  place: Place | undefined
}

/** The pictures of a product or a specification, one of each type; or those that the goods of a bill have. */
export class PicturesPart extends Page {
  private hasSpecificationPictures = false

  constructor(
    readonly block: BillBlock,
    private parent?: JsonMap,
  ) {
    super()
  }

  get pictures() {
    return listPictures(this.block, this.parent)
  }

  get slots(): PictureSlot[] {
    const { isReadOnly, kind, bill } = this.block
    if (kind.isOfGoods && !isReadOnly) return this.slotsOfGoods
    return isReadOnly || !bill.isEdited ? this.slotsToRead : this.slotsOf(this.guid)
  }

  /** What tells goods apart: other pictures belong to other goods. */
  get goodsKey() {
    const { productid, specid, specguid } = this.parent ?? {}
    return [productid, specid, specguid].map(textOf).join(' ')
  }

  /** The record that they belong to was got anew. */
  async follow(parent?: JsonMap) {
    this.parent = parent
    await this.refresh()
  }

  /** Forgets those of the goods that stood here before. What the user has put in goes over to the others. */
  async showOtherGoods() {
    const { pictures, block } = this
    const { files } = block
    const before = new Set<unknown>(pictures)
    files.splice(0, Infinity, ...files.filter((file) => !before.has(file)))
    const places = this.slots.flatMap(({ place }) => place ?? [])
    const own = pictures.filter(({ editState }) => editState === 'added')
    for (const [index, picture] of own.entries()) {
      const same = places.find(({ imagetype }) => imagetype === picture.imagetype)
      Object.assign(picture, same ?? places[index] ?? places[0], { isdefault: '0' })
    }
    files.push(...own)
    // Without an answer these would seem to have none.
    await this.start()
    if (this.loadState === 'ready') this.makeDefaultIfNone(own[0])
  }

  async add(place: Place, former?: ProductPicture) {
    await this.keepDefault(() =>
      addFiles(this.block, () => this.createPicture(place, former), { single: true }),
    )
  }

  /** What can be done with a picture besides taking it away. */
  optionsFor({ picture, place }: PictureSlot): SheetOption[] {
    if (!picture || !place) return []
    const isDefault = picture.isdefault === '1'
    const replacement = {
      text: translateKey('common.replace'),
      // The former one stays until the new one is there: the user can still change his mind.
      action: () => void this.add(place, picture),
    }
    const choice = {
      text: translateKey(isDefault ? 'common.unset_default' : 'common.set_default'),
      action: () => this.chooseDefault(isDefault ? undefined : picture),
    }
    return this.block.kind.isOfGoods ? [replacement] : [replacement, choice]
  }

  /** Puts in one picture of each type, in their order. Answers those that have found a place. */
  async addInOrder(files: readonly File[]): Promise<readonly File[]> {
    await this.start()
    if (this.loadState === 'failed') {
      showErrorToast(this.loadError)
      return []
    }
    const visible = await takeVisible(files)
    const free = this.slots.filter(({ picture }) => !picture).flatMap(({ place }) => place ?? [])
    if (visible.size > free.length) {
      showWarningToast(translateKey('common.too_many_pictures', free.length))
    }
    const pictures = [...visible.values()]
    const uploads = free.flatMap((place, index) => {
      const file = pictures[index]
      return file ? [{ file, create: () => this.createPicture(place) }] : []
    })
    await this.keepDefault(() => uploadFiles(this.block, uploads))
    return [...visible.keys()].filter((_file, index) => {
      const place = free[index]
      return place && this.picturesOf(place.imagetype, place.recguid).length > 0
    })
  }

  protected override async load() {
    const [option] = await Promise.all([
      readSystemOption(SPECIFICATION_PICTURES_OPTION),
      dictionaryCache().loadDictionary(TYPES),
      loadPictures(this.block, this.parent),
    ])
    for (const picture of this.pictures) picture.onRemoved = this.onRemoved
    this.hasSpecificationPictures = option === 1
  }

  private get types() {
    const items = dictionaryCache().getCachedDictionary(TYPES)?.items ?? []
    return items.map(({ key, value }) => ({
      id: Number(key) || 0,
      caption: localizeServerText(value),
    }))
  }

  private get guid() {
    return this.block.guidOf(this.parent)
  }

  /** Goods of the company's own range show what is known of them, and take one picture for this bill. */
  private get slotsOfGoods() {
    const { block, hasSpecificationPictures } = this
    // Without a part above, the record itself is an article.
    const { productid: product, specguid } = this.parent ?? block.bill.head?.data ?? {}
    const recguid = textOf(specguid)
    const productid = Number(product ?? 0)
    // Nobody would find again what is put there without a guid.
    if (productid < 1) return recguid ? this.slotsOf(recguid) : []
    const known = (key: string, guid: string) =>
      this.types.flatMap(({ id, caption }) =>
        this.picturesOf(id, guid).map((picture) => ({
          caption: withVerb(key, caption),
          picture,
          place: undefined,
        })),
      )
    const own = slotsAt(
      translateKey('common.image_temporary'),
      recguid ? { imagetype: IN_THIS_BILL, productid, recguid } : undefined,
      this.pictures.filter(({ imagetype }) => imagetype < 0),
    )
    return [
      ...known('common.product', ''),
      ...(hasSpecificationPictures && recguid ? known('common.spec', recguid) : []),
      ...own,
    ]
  }

  /** Where several products have theirs side by side, the types tell nothing. */
  private get slotsToRead(): PictureSlot[] {
    const { pictures, types } = this
    const isOfOne = new Set(pictures.map(({ imagetype }) => imagetype)).size === pictures.length
    const placeOf = ({ imagetype }: ProductPicture) =>
      isOfOne ? types.findIndex(({ id }) => id === imagetype) : -1
    return pictures
      .toSorted((one, other) => placeOf(one) - placeOf(other))
      .map((picture, index) => ({
        caption: types[placeOf(picture)]?.caption ?? `${index + 1}`,
        picture,
        place: undefined,
      }))
  }

  /** A place for each type. Which product they belong to, if any, only a save can tell. */
  private slotsOf(recguid: string): PictureSlot[] {
    return this.types.flatMap(({ id, caption }) =>
      slotsAt(caption, { imagetype: id, productid: 0, recguid }, this.picturesOf(id, recguid)),
    )
  }

  private picturesOf(type: number, guid?: string) {
    return this.pictures.filter(({ imagetype, recguid }) => imagetype === type && recguid === guid)
  }

  private createPicture(place: Place, former?: ProductPicture) {
    const others = this.picturesOf(place.imagetype, place.recguid).filter((one) => one !== former)
    return new ProductPicture({
      ...place,
      ...(former && { replacesAllBut: others.map(({ guid }) => guid) }),
      rec_guid: this.guid,
      onUploaded: () => former?.markAttachmentRemoved(),
      onRemoved: this.onRemoved,
    })
  }

  /** The first of the pictures that come in is the default one, where there is none. */
  private async keepDefault(add: () => Promise<unknown>) {
    const before = new Set<unknown>(this.pictures)
    await add()
    this.makeDefaultIfNone(this.pictures.find((picture) => !before.has(picture)))
  }

  private makeDefaultIfNone(added: ProductPicture | undefined) {
    if (!added || this.pictures.some(({ isdefault }) => isdefault === '1')) return
    added.isdefault = '1'
    this.showDefault(added)
  }

  private chooseDefault(chosen: ProductPicture | undefined) {
    for (const picture of this.pictures) picture.setDefault(picture === chosen)
    this.showDefault(chosen)
  }

  private readonly onRemoved = (picture: AttachmentFile) => {
    if (picture instanceof ProductPicture && picture.isdefault === '1') this.showDefault()
  }

  /** The default picture stands for the goods wherever they are listed. */
  private showDefault(picture?: AttachmentFile) {
    const owner = this.parent ?? this.block.bill.head?.data
    if (owner) owner.__product_image_url = picture?.url ?? ''
  }
}

/** Two people can have put a picture each in one place: then either can be taken away again. */
const slotsAt = (
  caption: string,
  place: Place | undefined,
  pictures: readonly ProductPicture[],
): PictureSlot[] =>
  (pictures.length ? pictures : [undefined]).map((picture) => ({ caption, picture, place }))

const listPictures = (block: BillBlock, parent?: JsonMap) =>
  block.filesOf(parent).filter((file) => file instanceof ProductPicture)

/** Gets the pictures of a product or of a row of the part above. What the user has done to them meanwhile stays. */
export async function loadPictures(block: BillBlock, parent?: JsonMap) {
  const { kind, bill } = block
  const guid = block.guidOf(parent)
  const query = () => kind.query?.(block, parent)
  const data = query()
  const isKnown = kind.isOfGoods ? data?.product_id || data?.spec_guid : bill.id > 0
  if (!kind.path || !isKnown) return
  const answer = await bill.session.loadDataList(kind.path, { data })
  // The row has become other goods meanwhile.
  if (JSON.stringify(query()) !== JSON.stringify(data)) return
  const isOwn = (row: JsonMap) => kind.isOwn?.(row, bill) ?? textOf(row.recguid).trim() === guid
  const pictures = answer.filter(isOwn).map(productImageFromMap)
  for (const picture of pictures) picture.rec_guid = guid
  // Those of goods can come without ids of their own.
  takeUp(block.files, pictures, guid, ({ id, guid }) => `${id} ${guid}`)
  if (kind.isOfGoods) return
  replaceNewer(listPictures(block, parent))
  keepOwnDefault(listPictures(block, parent))
}

/** Somebody else may have replaced the same picture since: whoever saves last replaces that one. */
function replaceNewer(pictures: readonly ProductPicture[]) {
  for (const { imagetype, recguid, replacesAllBut: known } of pictures) {
    const newer = pictures.filter(
      (one) =>
        one.editState === 'unchanged' &&
        one.imagetype === imagetype &&
        one.recguid === recguid &&
        known?.includes(one.guid) === false,
    )
    for (const one of newer) one.markAttachmentRemoved()
  }
}

/** Somebody else may have chosen another default picture than the user has. */
function keepOwnDefault(pictures: readonly ProductPicture[]) {
  const chosen = pictures.find((one) => one.isdefault === '1' && one.editState !== 'unchanged')
  if (chosen) for (const picture of pictures) picture.setDefault(picture === chosen)
}
