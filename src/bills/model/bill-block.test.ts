/*
 * Checks how a bill's blocks follow from the form structure of its module's model, and how such
 * models are shared. The tests sign in first, and those about blocks replace the structure before
 * they build the bill.
 */
import { expect, test } from 'vitest'
import { reactive } from 'vue'
import { login, startSignedInSession } from '@/core/session'
import invoice from '@/modules/invoice'
import sale from '@/modules/sale'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { Bill } from './bill'
import { FileDirectory } from './file-directory'
import { getOrCreateModuleModel } from './module-model'

// Awaited at the top level, so the sample server is connected before any test runs.
await connectSampleServer()

test('a new row leaves nothing to save when it is taken out again', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  const model = await getOrCreateModuleModel(sale)
  const sub = { customize_form: [{ id: 1, customize_form: 'attachment' }] }
  model.forms.structure = { sub: { fix_form: [{ name: 'product', sub }] } }
  const [goods] = new Bill(model, 1).blocks
  const row = goods?.addRecord()
  const files = goods?.childBlocks.find(({ name }) => name === 'attachment')
  // The directory carries the new row's guid, which ties it to that row although it lies in
  // another block.
  files?.directories.push(new FileDirectory('Drawings', 'added', `${row?.data.recguid}`))
  expect([files?.isModified, goods?.isModified]).toEqual([true, true])
  goods?.removeRecords(row?.recordId ?? 0)
  // Removing the row must clear the attachment block too, not just the goods.
  expect([files?.isModified, goods?.isModified]).toEqual([false, false])
})

test('a card below the goods is edited where it shows, whatever case its guid has', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  const model = await getOrCreateModuleModel(sale)
  const sub = { customize_table: [{ id: 1, customize_table: 'x', show_mode: 2 }] }
  model.forms.structure = { sub: { fix_form: [{ name: 'product', sub }] } }
  const [goods] = new Bill(model, 1).blocks
  // Only the first row gets a fixed guid, in small letters; the loaded card names it in capitals.
  const [first, second] = [goods?.addRecord({ recguid: 'a1' }), goods?.addRecord()]
  const cards = goods?.childBlocks.find(({ name }) => name === 'x')
  cards?.table.loadRows([{ propertyid: 7, _guid: 'A1' }])
  expect(cards?.recordsOf(first?.data)).toHaveLength(1)
  expect(cards?.openCard(first)?.recordId).toBe(7)
  // No card was loaded for the second row, so the opened one must carry that row's guid.
  expect(cards?.openCard(second)?.data._guid).toBe(second?.data.recguid)
})

test('only what companies can add is called as its form describes it', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  const model = await getOrCreateModuleModel(invoice)
  // All three blocks get the same two texts, so only the kind of block can decide which one is
  // shown.
  const texts = { caption: 'caption', form_desc: 'description' }
  model.forms.structure = {
    sub: {
      fix_form: ['product', 'declare_sum'].map((name) => ({ name, ...texts })),
      customize_form: [{ id: 1, customize_form: 'bank_info', ...texts }],
    },
  }
  const names = new Bill(model, 1).blocks.map(({ name, caption_detail }) => [name, caption_detail])
  expect(Object.fromEntries(names)).toMatchObject({
    product: 'caption',
    declare_sum: 'description',
    bank_info: 'description',
  })
})

test('each definition of a module has rules of its own, and all of its pages share one model', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  // A copy with the same contents apart from `head`: it must get its own model because it is
  // another object.
  const stricter = { ...sale, head: {} }
  // The reactive proxy is not identical to `sale` but must lead to the same model, even when both
  // are asked for at once.
  const [first, again, other] = await Promise.all(
    [sale, reactive(sale), stricter].map((module) => getOrCreateModuleModel(module)),
  )
  expect(again).toBe(first)
  expect(other?.module.head).toBe(stricter.head)
})
