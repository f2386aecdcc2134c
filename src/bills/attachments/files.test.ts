/*
 * Checks the files and pictures of bills by doing what a user would: a test opens a bill, drives
 * one of its parts, then saves, refreshes or opens the bill again to see what stays. The tests
 * share one session and one sample server that keeps what was saved, so a test can see what an
 * earlier one left in the same bill. Dialogs take their replies from a shared queue that is filled
 * before an action starts. Calling server.disturb with options alters the answer for a path, and
 * calling it with the path alone ends that again.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { createSSRApp, h } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { isJsonMap, listMaps, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import product from '@/modules/product'
import sale from '@/modules/sale'
import { BillFile } from '../model/bill-file'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { buildSaveBody } from '../edit/save/save-body'
import { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel } from '../model/module-model'
import { PicturesPart } from '../product-images/pictures-part'
import PictureStrip from '../product-images/PictureStrip.vue'
import { FilesPart } from './files-part'

/** What the user answers to the dialogs, one after the other. */
const answers: string[] = []
// Vitest lifts this call above the imports, so the factory must not read `answers` itself. It does
// so only inside `show`, which runs when a dialog opens and the array exists. With nothing queued,
// a dialog resolves to undefined.
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: async () => answers.shift() } }))

/**
 * Both awaits at the top level finish before a test runs, so the tests can call currentSession()
 * without signing in themselves.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
// Replies that a failed test left over would otherwise go to the first dialog of the next one. The
// array is emptied in place because the mock reads this very array.
beforeEach(() => void answers.splice(0))

/**
 * Makes a new Bill at each call, so opening the same id twice shows what the server has stored and
 * not the edits of the first object. The module model is shared between calls, which the test with
 * the parts of an article relies on.
 */
async function openBill(id: number, module: BillModule = sale) {
  const bill = new Bill(await getOrCreateModuleModel(module), id)
  await bill.loadForEditing()
  return bill
}

/**
 * Looks only at the top level of blocks, not into childBlocks. Throwing with the name makes a
 * missing block fail here and not later as an undefined value.
 */
function blockOf({ blocks }: Pick<Bill, 'blocks'>, name: string) {
  const found = blocks.find((block) => block.name === name)
  if (found) return found
  throw new Error(`no ${name}`)
}

/**
 * Sends the edits and hands the answer to the caller. Nothing of that answer is applied to the
 * bill here, so tests refresh a part or open the bill again to see the stored state.
 */
const save = (bill: Bill) =>
  currentSession().writeData(`${bill.model.module.module_name}/save`, {
    data: buildSaveBody(bill),
  })

const pictureFile = () => new File(['GIF8'], 'pan.png', { type: 'image/png' })

describe('files in directories', () => {
  // Starts the part before returning it, so its tabs and files are already loaded. `run` is tied
  // to this part and takes the action's title without the `common.` prefix.
  async function openFiles(id = 2980) {
    const bill = await openBill(id)
    const part = new FilesPart(blockOf(bill, 'attachment'))
    await part.start()
    return { bill, part, run: (title: string, ...said: string[]) => runAction(part, title, said) }
  }

  // The replies must be queued before the action is called, since its dialogs take them from
  // there. An unknown title calls nothing, so the replies stay in the queue and the wait below
  // fails.
  async function runAction(part: FilesPart, title: string, said: string[]) {
    answers.push(...said)
    const entry = part.directoryActions.find((action) => action.title === `common.${title}`)
    entry?.action?.()
    await vi.waitFor(() => expect(answers).toEqual([]))
    // An empty queue only means that the last dialog has taken its reply. This gives the action
    // one more turn to work with it before the test looks.
    await Promise.resolve()
  }

  // Changes the tab of the part and leaves it there, so actions that follow a call work on that
  // tab.
  const namesIn = (part: FilesPart, tab: number) => {
    part.tab = tab
    return part.files.map(({ name }) => name)
  }

  test('are found again where they were put', async () => {
    const { bill, part, run } = await openFiles()
    expect(part.tabs).toEqual(['common.all', '合同'])
    expect([namesIn(part, 0).length, namesIn(part, 1).length]).toEqual([2, 1])
    await run('addDir', '图纸')
    expect(part.tab).toBe(2)
    // A name that is already there adds no second directory: the tabs stay at three, which are
    // all, 合同 and 图纸.
    await run('addDir', '合同')
    expect(part.tabs).toHaveLength(3)
    // A file belongs to a directory by name alone: `catalog` has to equal the directory's name for
    // the file to show in its tab.
    const file = new BillFile('file', { editState: 'added', name: 'a.pdf', catalog: '图纸' })
    part.block.files.push(file)
    part.tab = 1
    // The first reply is the new name, the second confirms it.
    await run('modifyDir', '已签合同', 'yes')
    expect(bill.isModified).toBe(true)
    // Nothing is saved yet, so the server still sends the file under 合同. The refresh has to move
    // it to the renamed directory, or tab 1 would be empty.
    await part.refresh()
    expect(namesIn(part, 1)).toEqual(['合同条款.txt'])
    await save(bill)

    // Read by a new Bill, so this shows that the rename, the new directory and the catalog of the
    // added file all reached the server.
    const { part: later } = await openFiles()
    expect(later.tabs).toEqual(['common.all', '已签合同', '图纸'])
    expect(namesIn(later, 1)).toEqual(['合同条款.txt'])
    expect(namesIn(later, 2)).toEqual(['a.pdf'])
  })

  test('are there, too, where the server gives their fields the names of the desktop program, or lacks some', async () => {
    // One row for each way to get an address. The first has `fileguid` and is read by
    // parseDesktopFile, which builds /file/download/1/g-5 from filetype and guid. The second
    // brings its url but no guid. The third has a null url, so the address is made from its guid.
    // The blank recguid has to be trimmed to an empty one, or the file would seem to belong to a
    // row.
    const result = [
      { id: 5, filetype: 1, fileguid: 'g-5', filename: 'terms.pdf', recguid: ' ' },
      { id: 6, name: 'list.docx', url: '/file/download/1/g-6' },
      { id: 7, name: 'plan.pdf', guid: 'g-7', url: null },
    ]
    server.disturb('customize/attachment', { body: JSON.stringify({ err_code: 0, result }) })
    const { part } = await openFiles()
    server.disturb('customize/attachment')
    expect(part.files).toMatchObject([
      { kind: 'file', id: 5, key: 'g-5', name: 'terms.pdf', rec_guid: '', editState: 'unchanged' },
      { kind: 'file', id: 6, name: 'list.docx' },
      { kind: 'file', id: 7, name: 'plan.pdf' },
    ])
    const { server: address } = currentSession()
    // Compares only what follows the port, as resolveServerUrl puts the server's address in front.
    expect(part.files.map(({ url }) => url.split(`:${address?.port}`)[1])).toEqual(
      [5, 6, 7].map((id) => `/file/download/1/g-${id}`),
    )
  })

  test('are there once after a save without an answer, also where the server tells no guids', async () => {
    const file = { name: 'a.pdf', size: 3 }
    // The stored row has no guid, only a url that ends in the guid of the first file. Name and
    // size are the same in both added files, so these can't tell which of them has arrived.
    const result = [{ ...file, id: 7, type: 1, url: '/file/download/1/sent' }]
    const { part } = await openFiles()
    for (const guid of ['sent', 'new']) {
      const values = { ...file, guid, editState: 'added', mayBeStored: guid === 'sent' } as const
      part.block.files.push(new BillFile('file', values))
    }
    server.disturb('customize/attachment', { body: JSON.stringify({ err_code: 0, result }) })
    await part.refresh()
    server.disturb('customize/attachment')
    // The stored one takes the place of `sent` and has its id as key. `new` has no counterpart on
    // the server, so takeUp keeps it behind the stored ones.
    expect(part.files.map(({ key }) => key)).toEqual(['7', 'new'])
  })

  test('take up a file of which the server had only the name, and are there once after that', async () => {
    const result = [{ id: 6, name: 'list.docx' }]
    server.disturb('customize/attachment', { body: JSON.stringify({ err_code: 0, result }) })
    const { part } = await openFiles()
    const uploaded = {
      name: 'list.docx',
      url: '/sent',
      thumb_url: '',
      size: 3,
      guid: 'sent',
      suffix: 'docx',
      date: undefined,
    }
    // The upload has to change the edit state as well. takeUp finds the file again by id 6 and
    // keeps the user's version only if that is no longer `unchanged`; otherwise the bare row from
    // the server would replace it.
    part.files[0]?.applyUploadResult(uploaded)
    await part.refresh()
    server.disturb('customize/attachment')
    expect(part.files.map(({ key }) => key)).toEqual(['sent'])
  })

  test.each([
    ['deleted', 'deleteDir', ['yes', 'yes'], 2977],
    ['renamed', 'modifyDir', ['已签', 'yes'], 2976],
  ])('find one that takes the name of one that was %s', async (_, title, said, billId) => {
    // Each case saves, so each has a bill of its own.
    const { bill, part, run } = await openFiles(billId)
    part.tab = 1
    await run(title, ...said)
    await run('addDir', '合同')
    const { tabs } = part
    // The server still sends the old 合同, but takeUp keeps the user's removed or renamed version in
    // its place. As that one isn't `unchanged`, the added 合同 doesn't count as arrived and stays.
    await part.refresh()
    // Sorted, because a reload puts the stored directories before those that were only added.
    expect(part.tabs.toSorted()).toEqual(tabs.toSorted())
    await save(bill)
    const { part: later } = await openFiles(bill.id)
    expect(later.tabs.toSorted()).toEqual(tabs.toSorted())
  })

  test('stay in a directory that is renamed once more after a save whose answer got lost', async () => {
    const { bill, part, run } = await openFiles(2979)
    part.tab = 1
    await run('modifyDir', 'Signed', 'yes')
    // The save is carried out, but the caller gets an error. From here on the server says `Signed`
    // while the bill still holds the rename as unsaved.
    server.disturb('sale/save', { loseAnswer: true })
    await expect(save(bill)).rejects.toThrow()
    server.disturb('sale/save')
    await run('modifyDir', 'Signed 2027', 'yes')
    // The file now comes back under `Signed`, neither the first name nor the latest. loadFiles
    // therefore passes the server's newest name to findLeftBehind, so that the file can still be
    // matched to its directory.
    await part.refresh()
    expect([part.tabs[1], part.files.length]).toEqual(['Signed 2027', 1])
  })

  test('stay apart when one directory takes the name that another had', async () => {
    // Gives directory 1 `draft` and directory 2 `final`, and one file to each of them with the
    // same number.
    const directories = ['draft', 'final'].map((dirname, id) => ({ filedirid: id + 1, dirname }))
    const files = directories.map(({ filedirid: id, dirname: catalog }) => ({ id, catalog }))
    const answer = (result: JsonMap[]) => ({ body: JSON.stringify({ err_code: 0, result }) })
    server.disturb('customize/directory', answer(directories))
    server.disturb('customize/attachment', answer(files))
    const { part, run } = await openFiles()
    part.tab = 2
    await run('modifyDir', 'former', 'yes')
    part.tab = 1
    await run('modifyDir', 'final', 'yes')
    // The server sends the old names again. If files were moved one directory at a time, file 1
    // would go from `draft` to `final` and then on to `former` with file 2. loadFiles finds all
    // moves first, so they end as `final` and `former`.
    await part.refresh()
    for (const path of ['customize/directory', 'customize/attachment']) server.disturb(path)
    part.tab = 0
    expect(part.files.map(({ catalog }) => catalog)).toEqual(['final', 'former'])
  })

  test('go along when a colleague renames the directory that they are being added to', async () => {
    const renameTo = (dirname: string) => {
      const body = JSON.stringify({ err_code: 0, result: [{ filedirid: 1, dirname }] })
      server.disturb('customize/directory', { body })
    }
    renameTo('draft')
    const { part } = await openFiles()
    const values = { editState: 'added', name: 'a.pdf', guid: 'a', catalog: 'draft' } as const
    part.block.files.push(new BillFile('file', values))
    // The directory keeps id 1, and only its name differs. The added file is unknown to the
    // server, so loadFiles looks for it under the former name and gives it the new one.
    renameTo('final')
    await part.refresh()
    server.disturb('customize/directory')
    expect(namesIn(part, 1)).toEqual(['a.pdf'])
  })

  test.each([
    ['stay', 'no', 2],
    ['go with it', 'yes', 1],
  ])('%s when their directory is deleted', async (_, answer, left) => {
    // `left` is the number of files expected to remain and also picks the bill: 2972 where they
    // stay, 2971 where one goes.
    const { bill, part, run } = await openFiles(2970 + left)
    part.tab = 1
    // Who backs out of the second question gives up nothing.
    await run('deleteDir', 'yes', '')
    expect(part.tabs).toHaveLength(2)
    // The first reply confirms the deletion, the second says whether the files go too.
    await run('deleteDir', 'yes', answer)
    expect(part.tabs).toEqual(['common.all'])
    expect(part.files).toHaveLength(left)
    await save(bill)
    const { part: later } = await openFiles(bill.id)
    expect([later.tabs.length, later.files.length]).toEqual([1, left])
  })

  test('are all in front when somebody else has deleted the directory that was', async () => {
    const { part } = await openFiles(2973)
    part.tab = 1
    // An empty list leaves only the tab for all files, so tab 1 no longer exists and the part has
    // to return to 0.
    server.disturb('customize/directory', { body: JSON.stringify({ err_code: 0, result: [] }) })
    await part.refresh()
    server.disturb('customize/directory')
    expect([part.tab, part.tabs]).toEqual([0, ['common.all']])
  })

  test('are all in front when the user is asked whether to clear them', async () => {
    const { part } = await openFiles(2973)
    const count = part.files.length
    part.tab = 1
    answers.push('no')
    await part.clearAllAttachments()
    // The tab changes even though the answer is no, so the question is asked with all the files in
    // view and not just those of one directory.
    expect([part.tab, part.files.length]).toEqual([0, count])
    part.tab = 1
    answers.push('yes')
    await part.clearAllAttachments()
    expect([namesIn(part, 0), namesIn(part, 1)]).toEqual([[], []])
  })

  test('a new bill begins with the directories of its form, which nobody has to save', async () => {
    // With an id of 0 or less, loadFiles asks the server for nothing and only adds the presets of
    // the form. These must not mark the bill as modified.
    const { bill, part, run } = await openFiles(-1)
    expect([part.tabs[1], bill.isModified]).toEqual(['合同', false])
    const [directory] = part.directories
    // Though it doesn't count as a change, a preset is sent like an added directory, with -1 as
    // the id of one that isn't stored yet.
    expect(directory?.fileDirectoryToSavePayload({ moduleid: 1, billid: 2, catalogid: 3 })).toEqual(
      {
        edit_mode: 1,
        fields: {
          filedirid: -1,
          dirname: '合同',
          moduleid: 1,
          billid: 2,
          recguid: '',
          catalogid: 3,
        },
      },
    )
    part.tab = 1
    // addPresetDirectories fills in the presets whenever the block has no directory for the same
    // guid. A deleted preset that left no trace in the block would therefore come back on the next
    // start.
    await run('deleteDir', 'yes')
    // Whoever comes back to the files doesn't find it again.
    await part.start()
    expect(part.tabs).toEqual(['common.all'])
    // The server never had this directory, so no removal may be sent for it either.
    expect(buildSaveBody(bill).data).toMatchObject({ attachment: { directory: [] } })
  })
})

describe('pictures', () => {
  // Tells for each slot its caption, whether it shows a picture and whether it has a place, which
  // is where addInOrder can put one.
  const captions = (part: PicturesPart) =>
    part.slots.map(({ caption, picture, place }) => [caption, !!picture, !!place])

  test('of goods are those of the product, and one that only the bill has', async () => {
    const bill = await openBill(2985)
    const goods = blockOf(bill, 'product')
    const [row] = goods.table.rows.values()
    if (!goods.pictures || !row) throw new Error('no goods')
    const part = new PicturesPart(goods.pictures, row.data)
    await part.start()
    expect(captions(part)).toEqual([
      ['common.product主图', true, false],
      ['common.product细节图', true, false],
      ['common.image_temporary', false, true],
    ])
    // Only the last slot has a place, so the picture goes there and becomes the bill's own.
    await part.addInOrder([pictureFile()])
    expect(bill.isModified).toBe(true)
    await save(bill)

    const again = await openBill(2985)
    const { pictures, table } = blockOf(again, 'product')
    const [stored] = table.rows.values()
    if (!pictures || !stored) throw new Error('no goods')
    // The same goods without `_imageid` must not show the picture. That field ties it to this row,
    // so other rows with the same product stay without it.
    const elsewhere = new PicturesPart(pictures, { ...stored.data, _imageid: undefined })
    await elsewhere.start()
    expect(elsewhere.slots.at(-1)?.picture).toBeUndefined()
    const later = new PicturesPart(pictures, stored.data)
    await later.start()
    const own = later.slots.at(-1)?.picture
    expect(own?.url).toContain('/file/download/501/')
    own?.markAttachmentRemoved()
    expect(later.slots.at(-1)?.picture).toBeUndefined()
    await save(again)
    // Neither the save nor a new load may bring back the picture that was taken away.
    await later.refresh()
    expect(later.slots.at(-1)?.picture).toBeUndefined()
  })

  test('that were put in before the product is chosen stay with the goods', async () => {
    const goods = blockOf(await openBill(2985), 'product')
    const [row] = goods.table.rows.values()
    if (!goods.pictures || !row) throw new Error('no goods')
    const { productid, specid, specguid } = row.data
    // Stands for a row without a product: no ids, only a guid of its own.
    Object.assign(row.data, { productid: 0, specid: 0, specguid: 'new' })
    const part = new PicturesPart(goods.pictures, row.data)
    await part.start()
    await part.addInOrder([pictureFile(), pictureFile()])
    const added = part.pictures
    Object.assign(row.data, { productid, specid, specguid })
    // The pictures were added under the guid `new`. Once the row names a product, they have to
    // take over its productid and specguid, or they would no longer be found for this row.
    await part.showOtherGoods()
    const own = part.slots.filter(({ place }) => place)
    expect(own.map(({ picture }) => picture)).toEqual(added)
    expect(added).toMatchObject([{ imagetype: -1, productid, recguid: specguid }, { productid }])
    // The product brings pictures of its own, yet only one of all those shown may be the default.
    expect(part.pictures.filter(({ isdefault }) => isdefault === '1')).toHaveLength(1)
  })

  test('of a product are not changed from a bill that names no specification', async () => {
    const goods = blockOf(await openBill(2985), 'product')
    const [row] = goods.table.rows.values()
    if (!goods.pictures || !row) throw new Error('no goods')
    // Without an id or guid of a specification there is nothing to attach a picture to, so the
    // last slot has no place.
    Object.assign(row.data, { specid: 0, specguid: '' })
    const part = new PicturesPart(goods.pictures, row.data)
    await part.start()
    expect(captions(part)).toEqual([
      ['common.product主图', true, false],
      ['common.product细节图', true, false],
      ['common.image_temporary', false, false],
    ])
  })

  test.each([200, 500])(
    "of other goods don't come any more, nor that they failed: %i",
    async (status) => {
      const goods = blockOf(await openBill(2985), 'product')
      const [row] = goods.table.rows.values()
      if (!goods.pictures || !row) throw new Error('no goods')
      const part = new PicturesPart(goods.pictures, row.data)
      const path = 'product/module-image'
      // The delay keeps the answer for the first goods away until the row has changed. Spreading
      // `false` adds nothing, so the case with 200 is only late, while the one with 500 also
      // fails.
      server.disturb(path, { delay: 200, ...(status !== 200 && { status, body: '{}' }) })
      const count = server.requests.length
      const loading = part.start()
      // The request must have reached the server before the disturbance ends, or it would be
      // answered at once. `count` leaves out requests of earlier tests to the same path.
      await vi.waitFor(() =>
        expect(server.requests.slice(count).some((request) => request.path === path)).toBe(true),
      )
      server.disturb(path)
      Object.assign(row.data, { productid: 0, specid: 0, specguid: '' })
      await part.showOtherGoods()
      await loading
      // The late answer belongs to goods that are no longer shown, so neither its pictures nor its
      // failure may reach the part.
      expect([part.loadState, part.pictures]).toEqual(['ready', []])
    },
  )

  test('of other goods are no missing ones as long as they have not come', async () => {
    const goods = blockOf(await openBill(2985), 'product')
    const [row] = goods.table.rows.values()
    if (!goods.pictures || !row) throw new Error('no goods')
    const part = new PicturesPart(goods.pictures, row.data)
    await part.start()
    server.disturb('product/module-image', { status: 500, body: '{}' })
    await part.showOtherGoods()
    // A failed load must differ from goods without pictures, and a later start has to be able to
    // load them after all.
    expect(part.loadState).toBe('failed')
    server.disturb('product/module-image')
    await part.start()
    expect(part.pictures).not.toEqual([])
  })

  test('of goods are told apart where they have no ids', async () => {
    const goods = blockOf(await openBill(2985), 'product')
    const [row] = goods.table.rows.values()
    if (!goods.pictures || !row) throw new Error('no goods')
    Object.assign(row.data, { productid: 0, specid: 0, specguid: 'free' })
    // Both have a null productimageid, so a key made of the id alone would be the same for the
    // two, and removing one could hide the other or bring it back.
    server.store.goodsPictures.push(
      ...['a', 'b'].map((imageguid, place) => {
        return { recguid: 'free', imagetype: place + 1, imageguid, productimageid: null }
      }),
    )
    const open = async (pictures: BillBlock) => {
      const part = new PicturesPart(pictures, row.data)
      await part.start()
      return part
    }
    const [first] = (await open(goods.pictures)).pictures
    first?.markAttachmentRemoved()
    // The user comes back to the row.
    expect((await open(goods.pictures)).pictures.map(({ guid }) => guid)).toEqual(['b'])
    expect(first?.editState).toBe('removed')
    // The removed picture has to stay in the block although no part shows it, because the save
    // finds there what to delete.
    expect(goods.pictures.files).toContain(first)
  })

  test('of a product: one of each type, the first of which stands for it', async () => {
    const bill = await openBill(7, product)
    const part = new PicturesPart(blockOf(bill, 'image_info'))
    await part.start()
    expect(part.slots.map(({ picture }) => picture?.isdefault)).toEqual(['1', '0', undefined])
    part.pictures[0]?.markAttachmentRemoved()
    // Few devices can show it.
    const photo = new File(['ftypheic'], 'IMG_1.heic', { type: 'image/heic' })
    const files = [photo, pictureFile(), pictureFile(), pictureFile()]
    // Removing the first picture leaves two free places, the first and the third. The HEIC file is
    // refused without using one up, the next two files fill them and the fourth finds none.
    expect(await part.addInOrder(files)).toEqual(files.slice(1, 3))
    expect(part.slots.map(({ picture }) => picture?.isdefault)).toEqual(['1', '0', '0'])
    // The pictures now end with the two new ones, so the last but one is the first that was added.
    // It took the first place and with it the role of default.
    expect(bill.head?.data.__product_image_url).toBe(part.pictures.at(-2)?.url)
    const { image_info } = buildSaveBody(bill).data as { image_info: { edit_mode: number }[] }
    // The two added pictures come first and the removed one last. The one that nobody touched
    // isn't sent.
    expect(image_info.map(({ edit_mode }) => edit_mode)).toEqual([1, 1, 3])
    await save(bill)

    const openPictures = async () => {
      const opened = await openBill(7, product)
      const pictures = new PicturesPart(blockOf(opened, 'image_info'))
      await pictures.start()
      return { opened, pictures }
    }
    const others = await openPictures()
    // This choice is never saved. It stays open while another copy of the same bill is changed and
    // saved.
    others.pictures.slots.forEach(({ picture }, place) => picture?.setDefault(place === 2))
    const { opened, pictures } = await openPictures()
    expect(pictures.pictures).toHaveLength(3)
    const [, second] = pictures.slots
    const [, choice] = second ? pictures.optionsFor(second) : []
    expect(choice?.text).toBe('common.set_default')
    choice?.action?.()
    expect(opened.head?.data.__product_image_url).toBe(second?.picture?.url)
    await save(opened)
    const { opened: again, pictures: later } = await openPictures()
    expect(later.slots.map(({ picture }) => picture?.isdefault)).toEqual(['0', '1', '0'])
    await others.pictures.refresh()
    // The server now says that the second is the default, but the unsaved choice of the third wins
    // over what the refresh brings.
    expect(others.pictures.slots.map(({ picture }) => picture?.isdefault)).toEqual(['0', '0', '1'])
    later.slots[1]?.picture?.markAttachmentRemoved()
    // Taking away the default leaves the head without a picture address, and no other picture
    // steps in for it.
    expect(again.head?.data.__product_image_url).toBe('')
  })

  test('of a product that have one type each have a place, to be taken away there', async () => {
    const result = [1, 2, 1].map((imagetype, id) => ({ productimageid: id + 1, imagetype }))
    server.disturb('product/image', { body: JSON.stringify({ err_code: 0, result }) })
    const part = new PicturesPart(blockOf(await openBill(7, product), 'image_info'))
    await part.start()
    server.disturb('product/image')
    const places = part.slots.map(({ picture, place }) => [picture?.id, place?.imagetype])
    // Grouped by type: pictures 1 and 3 both have type 1 and come before picture 2. The second of
    // a type gets a place of its own, since it couldn't be removed without one.
    expect(places.slice(0, 3)).toEqual([
      [1, 1],
      [3, 1],
      [2, 2],
    ])
  })

  test('of a product stay its own, also where the server does not say whose they are', async () => {
    const bill = await openBill(7, product)
    const result = [1, 2].map((imagetype) => ({ productimageid: imagetype, imagetype }))
    server.disturb('product/image', { body: JSON.stringify({ err_code: 0, result }) })
    const part = new PicturesPart(blockOf(bill, 'image_info'))
    await part.start()
    server.disturb('product/image')
    const [first, second] = part.slots
    first?.picture?.markAttachmentRemoved()
    second?.picture?.setDefault(true)
    // The rows came without a productid, so 7 has to be filled in from the bill. Edit mode 1 also
    // carries a change to a stored picture, here the new default.
    expect(buildSaveBody(bill).data).toMatchObject({
      image_info: [
        { edit_mode: 1, fields: { productimageid: 2, productid: 7, isdefault: '1' } },
        { edit_mode: 3, fields: { productimageid: 1, productid: 7 } },
      ],
    })
  })

  test('of the parts of one article are told apart', async () => {
    const { structure } = await getOrCreateModuleModel(sale)
    const forms = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
    const entry = forms.find(({ name }) => name === 'product') ?? {}
    const { sub } = entry
    // Gives the goods a child block for their parts by changing the shared model. This has to
    // happen before the bill is opened, and the old value is put back right after it so that later
    // tests don't see the change.
    entry.sub = { customize_form: [{ id: 7, customize_form: 'product_parts' }] }
    const bill = await openBill(2985)
    entry.sub = sub
    const goods = blockOf(bill, 'product')
    const [article] = goods.table.rows.values()
    const [parts] = goods.childBlocks
    const pictures = parts?.pictures
    if (!pictures) throw new Error('no parts')
    const open = async (values: JsonMap) => {
      const part = new PicturesPart(pictures, parts.addRecord(values, article)?.data)
      await part.start()
      return part
    }
    // Both parts have product 0 and hang on the same article, so only their guids tell them apart.
    const lid = await open({ partguid: 'lid', productid: 0, specguid: 'lid' })
    const handle = await open({ partguid: 'handle', productid: 0, specguid: 'handle' })
    await lid.addInOrder([pictureFile()])
    expect([lid.pictures.length, handle.pictures.length]).toEqual([1, 0])
    const body = JSON.stringify(buildSaveBody(bill))
    // Splitting at the guid gives two pieces only if it occurs exactly once, so the picture is
    // saved for one part and not for its sibling too.
    expect(body.split(lid.pictures[0]?.guid ?? '')).toHaveLength(2)
    await handle.refresh()
    // Taking out one record must leave the picture of the lid alone.
    parts.removeRecords(-2)
    expect(lid.pictures).toHaveLength(1)
  })

  test('push nothing away while they load, and tell of it in a tab of their own', async () => {
    const { pictures: block } = blockOf(await openBill(2985), 'product')
    if (!block) throw new Error('no goods')
    // Rendering on the server never mounts the component, so the markup shows the strip as it is
    // at first. The default slot is what makes it announce that it is loading.
    const render = (slots = {}) =>
      renderToString(createSSRApp(() => h(PictureStrip, { block, parent: {} }, slots)))
    expect(await render()).not.toContain('common.loading')
    expect(await render({ default: () => 'none' })).toContain('common.loading')
  })

  test.each([
    ['in their own order where several have one type', [1, 1, 9], [1, 2, 3]],
    ['else in that of the types', [3, 1, 2], [2, 3, 1]],
  ])('of a product all show to whoever reads it, %s', async (_, types, ids) => {
    // Not loaded for editing, so this is the view of a reader.
    const bill = new Bill(await getOrCreateModuleModel(product), 7)
    const result = types.map((imagetype, id) => ({ productimageid: id + 1, imagetype }))
    server.disturb('product/image', { body: JSON.stringify({ err_code: 0, result }) })
    const part = new PicturesPart(blockOf(bill, 'image_info'))
    await part.start()
    server.disturb('product/image')
    // For types 3, 1, 2 the ids are 1, 2, 3, and sorting by type gives 2, 3, 1. With 1, 1, 9 the
    // order of the server stays.
    expect(part.slots.map(({ picture }) => picture?.id)).toEqual(ids)
  })
})
