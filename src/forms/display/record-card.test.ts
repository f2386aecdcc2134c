// @vitest-environment jsdom
import { createApp, h, nextTick } from 'vue'
import { expect, it } from 'vitest'
import { renewThumbnails } from '@/ui/attachments/thumbnail-version'
import { FieldDefinition } from '../fields/definition'
import { FormLayout, parseFormSetFields } from '../layouts/form-layout'
import RecordCard from './RecordCard.vue'
import { hasOnlyFigures, SECRET_TEXT, showField } from './shown-field'

const layout = new FormLayout(1, 0)
// The order here is not that of the card: `signed` comes last but lies in row 0, so it belongs on
// the first line.
layout.phone = parseFormSetFields([
  { field_name: 'ContractNo', field_caption: 'No.', row_id: 0, col_id: 0 },
  { field_name: 'currency', field_caption: 'Currency', row_id: 1, col_id: 0 },
  { field_name: 'amount', field_caption: 'Amount', row_id: 1, col_id: 1 },
  { field_name: 'signed', field_caption: 'Signed', row_id: 0, col_id: 1, field_type: 'datetime' },
])
/**
 * `currency` has no definition, so with these fields it is offered only because the record holds
 * it. `signed` is plain text here and keeps its time, unlike in the layout.
 */
const fields = ['_id', 'contractno', 'hidden', 'amount', 'signed', 'a', 'b', 'c'].map(
  (field_name) =>
    new FieldDefinition({
      field_name,
      sys_type: field_name === 'amount' ? 'decimal' : 'nvarchar',
      precision: 2,
      is_visible: field_name !== 'hidden',
    }),
)
/**
 * The keys are in lower case, as `dataKey` is. `price`, `a`, `b` and `c` are left out on purpose.
 */
const data = { contractno: 'SC-42', currency: 'USD', amount: 1200.5, signed: '2024-05-06 00:00:00' }

/** The text of each line of the card. */
function linesOf(props: Omit<InstanceType<typeof RecordCard>['$props'], 'data'>) {
  const place = document.createElement('div')
  const app = createApp(() => h(RecordCard, { data, ...props }))
  app.mount(place)
  const lines = Array.from(place.querySelectorAll('.line'), (line) =>
    Array.from(line.querySelectorAll('.cell'), (cell) => cell.textContent.trim()),
  )
  app.unmount()
  return lines
}

/**
 * Undefined becomes an empty text, so only the caption of the amount is left.
 */
const rewrite = (text: string, name: string) => (name === 'amount' ? undefined : text)

it('shows the cells of the layout, the first one as the title', () => {
  // Without definitions the amount counts as text and keeps its one decimal, while the layout's
  // `datetime` drops the time. The currency gives up its own cell and stands before the amount.
  expect(linesOf({ layout, pairedFields: { amount: 'currency' } })).toEqual([
    ['SC-42', 'Signed: 2024-05-06'],
    ['Amount: USD 1200.5'],
  ])
  // No pairs are given here, so the currency has its own cell again.
  expect(linesOf({ layout, fields, rewrite })[1]).toEqual(['Currency: USD', 'Amount:'])
})

it('has no place for what the user may not see, nor its currency there', () => {
  const priced = new FormLayout(2, 0)
  const price = { field_name: 'price', field_caption: 'Price', row_id: 1, col_id: 2 }
  // A new array, so that the layout shared with the other tests stays as it is.
  priced.phone = [...layout.phone, ...parseFormSetFields([price])]
  // `price` is neither in the fields nor in the record. It has to go before partners are taken
  // out: otherwise the currency would lose its cell to a price that never shows.
  const [, line] = linesOf({ layout: priced, fields, pairedFields: { price: 'currency' } })
  expect(line).toEqual(['Currency: USD', 'Amount: 1200.50'])
})

it('shows the first five visible fields without a layout', () => {
  // Of the eight fields, `_id` and `hidden` drop out, and `c` is the sixth of the rest.
  const lines = linesOf({ fields })
  expect(lines.map(([text]) => text)).toEqual([
    'contractno: SC-42',
    'amount: 1200.50',
    'signed: 2024-05-06 00:00:00',
    'a:',
    'b:',
  ])
  // Nobody learns that what he may not see is empty.
  expect(linesOf({ fields, rewrite: () => '***' }).at(-1)).toEqual(['b: ***'])
})

it('keeps a picture back as it does a text', () => {
  const photo = new FieldDefinition({ field_name: 'photo', sys_type: 'image' })
  const view = { data: { photo: 'key' } }
  expect(showField(view, photo).image).toBe('key')
  // The text of a picture is empty anyway; it is the rewritten text, equal to `SECRET_TEXT`, that
  // makes `show` leave out the key.
  expect(showField({ ...view, rewrite: () => SECRET_TEXT }, photo).image).toBe('')
})

it('asks for the picture of a product anew once it may be another one', async () => {
  const place = document.createElement('div')
  const pictured = { ...data, __product_image_url: '/file/thumbnail?product_id=1' }
  const app = createApp(() => h(RecordCard, { data: pictured, layout, picture: {} }))
  app.mount(place)
  const address = () => place.querySelector('img')?.getAttribute('src')
  const before = address()
  renewThumbnails()
  // Vue changes the page only after the current step, so the new address cannot be read before
  // this.
  await nextTick()
  expect(address()).toMatch(/product_id=1&t=\d+$/)
  expect(address()).not.toBe(before)
  app.unmount()
})

it('knows figures, also in lists, and takes no time to see that a long one has words behind it', () => {
  // The line break at the end of a list is allowed. In the pattern a line break must stand between
  // two figures, so a run of 34 digits can be split in one way only; were it optional, the tries
  // would double with each digit.
  const texts = ['-12.5', '53\r\n52\r\n', `${'8'.repeat(34)} KGS`]
  expect(texts.map(hasOnlyFigures)).toEqual([true, true, false])
})

it('shows the first letter of the title in place of a picture that does not come', async () => {
  const place = document.createElement('div')
  const pictured = { ...data, __product_image_url: 'http://erp/lost.png' }
  const app = createApp(() => h(RecordCard, { data: pictured, layout, picture: {} }))
  app.mount(place)
  const shown = () => place.querySelector('.pictures')?.textContent.trim()
  expect(shown()).not.toBe('S')
  // jsdom loads no pictures by itself, so the failure has to be sent by hand.
  place.querySelector('img')?.dispatchEvent(new Event('error'))
  await nextTick()
  // The first letter of "SC-42", the title of the card.
  expect(shown()).toBe('S')
  app.unmount()
})
