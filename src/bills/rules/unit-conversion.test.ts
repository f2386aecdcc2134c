/*
 * Runs the conversion on a single record row, with neither page nor server. The helper builds the
 * row from six fields, installs the conversion and hands back a lookup for fields and a reader of
 * the three results: standard unit, standard quantity and rate. Cases that begin a row apply its
 * defaults first, since the defaults hook completes what came in. Changes then reach the
 * conversion at once, while units that are half typed or awaited are taken only when the row
 * settles or is saved.
 */
import { expect, it } from 'vitest'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { asConsequence } from '@/forms/record/causes'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { setUpFields } from '../model/field-setups'
import { installUnitConversion } from './unit-conversion'

const sysTypes = {
  goodsunit: 'nvarchar',
  goodsnum: 'decimal',
  stdunit: 'nvarchar',
  stdnum: 'decimal',
  unitrate: 'decimal',
  remark: 'nvarchar',
}

function openRow(id: number, data = {}) {
  const definitions = parseFieldDefinitions(
    Object.entries(sysTypes).map(([field_name, sys_type]) => ({ field_name, sys_type })),
  )
  const row = new RecordRowModel(id, 1)
  row.rebuildFormFields({ definitions, data })
  // The installer lowers these names, so capitals still meet the lower-case keys of the row's
  // data.
  installUnitConversion(row, { unit: 'GoodsUnit', quantity: 'GoodsNum' })
  const field = (name: keyof typeof sysTypes) => {
    const found = row.findFormField(name)
    if (!found) throw new Error(name)
    return found
  }
  const values = () => (['stdunit', 'stdnum', 'unitrate'] as const).map((name) => field(name).value)
  return { row, field, values }
}

it('keeps the standard unit of goods in step with what the user enters', async () => {
  const { row, field, values } = openRow(-1)
  await row.applyDefaultValues()
  await row.runBeforeSaveHooks()
  // Defaults are written with `setFieldValue`, and before a save only a modified row is completed.
  // A row that nobody has touched must therefore not count as assigned.
  expect(row.fields.some(({ assigned }) => assigned)).toBe(false)
  // `P` and `PC` are skipped while the field is being typed in. Taken at once, `P` would fill the
  // empty standard unit and stay there as if it were meant.
  for (const typed of ['P', 'PC', 'PCS']) field('goodsunit').enterText(typed)
  field('goodsnum').enterText('1,200')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['PCS', 1200, 1])
})

it('counts in the standard unit only those goods that an import has brought', async () => {
  // 120 / 12 gives 10 cartons, not 0.7, so only a part has come and the quantity is counted anew.
  // Plain multiplication of 0.7 by 12 gives 8.399999999999999, which has to be settled to 8.4.
  const imported = { goodsunit: 'KG', goodsnum: 0.7, stdunit: 'PCS', stdnum: 120, unitrate: 12 }
  const { row, values } = openRow(-1, imported)
  await row.applyDefaultValues()
  expect(values()).toEqual(['PCS', 8.4, 12])
})

// Without a received rate there is nothing to compare, so 120 stays and the rate is completed with
// 1. In the second case 12 / 36 is 0.3333…, which rounded to the three decimals of 0.333 is equal:
// the quantities are in step, and 12 isn't replaced by 11.988.
it.each([
  ['without a rate', { goodsnum: 10, stdnum: 120 }, ['PCS', 120, 1]],
  ['as a few pieces of a carton', { goodsnum: 0.333, stdnum: 12, unitrate: 36 }, ['PCS', 12, 36]],
])('leaves goods that come %s their quantity in the standard unit', async (_, imported, kept) => {
  const { row, values } = openRow(-1, { goodsunit: 'CTN', stdunit: 'PCS', ...imported })
  await row.applyDefaultValues()
  expect(values()).toEqual(kept)
})

it.each([undefined, null, 0])(
  'leaves imported goods whose rate is %s their standard quantity, also where the page proposes a rate',
  async (unitrate) => {
    const imported = { goodsunit: 'CTN', goodsnum: 10, stdunit: 'PCS', stdnum: 120, unitrate }
    const { row, values } = openRow(-1, imported)
    // The hook looks at the rate that was received, not at the present one. Otherwise the proposed
    // 1 could pass for a given rate and turn 120 into 10 × 1.
    setUpFields(row, { unitrate: { valueIfEmpty: 1 } })
    await row.applyDefaultValues()
    expect(values()).toEqual(['PCS', 120, 1])
  },
)

it('leaves the standard unit to a product whose data are on their way when the user chooses a unit', async () => {
  const { row, field, values } = openRow(-1)
  await row.applyDefaultValues()
  let arrive = () => {}
  const pending = new Promise<void>((resolve) => (arrive = resolve)).then(() => {
    // An import leaves alone what has changed since the choice.
    if (!field('stdunit').assigned) field('stdunit').setFormFieldValue('PCS')
    field('unitrate').setFormFieldValue(12)
  })
  // The row has to be waiting before the unit is chosen: that alone makes the listener put off a
  // finished choice. Otherwise `CTN` would go into the empty standard unit before the product
  // brings `PCS`.
  row.saveAfter(pending)
  field('goodsunit').setFormFieldValue('CTN')
  field('goodsnum').enterText('5')
  arrive()
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['PCS', 60, 12])
})

it('keeps a rate that was typed while the unit of a product was on its way', async () => {
  const { row, field, values } = openRow(-1)
  await row.applyDefaultValues()
  let arrive = () => {}
  const product = field('remark')
  // The cause tells a unit that comes with a product from one that the user chooses. A brought
  // unit replaces the standard unit and clears what was said of rates.
  const bring = () => asConsequence(product, () => field('goodsunit').setFormFieldValue('PCS'))
  row.saveAfter(new Promise<void>((resolve) => (arrive = resolve)).then(bring))
  // No unit is there yet, so the rate is remembered as said ahead for the current `goodscode`.
  // That is the same when `PCS` arrives, so 5 is kept instead of the 1 of a standard unit, and 3 ×
  // 5 makes 15.
  field('unitrate').enterText('5')
  field('goodsnum').enterText('3')
  arrive()
  await row.settle()
  expect(values()).toEqual(['PCS', 15, 5])
})

it.each([
  ['CTN', ['goodsunit', 'unitrate']],
  ['PCS', ['unitrate', 'goodsunit']],
] as const)(
  'counts goods in %s once another product is sold so, whatever was said of the one before',
  async (unit, order) => {
    const { row, field, values } = openRow(-1, { productid: 7, goodsunit: 'PCS' })
    await row.applyDefaultValues()
    const entered = { goodsunit: 'CTN', unitrate: 12 }
    // A rate typed first is said of `PCS`, but passes to `CTN` when that is chosen next. Both
    // orders thus end with 12.
    for (const name of order) field(name).enterValue(entered[name])
    field('goodsnum').enterText('3')
    expect(values()).toEqual(['PCS', 36, 12])
    await row.settle()
    // A brought unit has no former one, so the rate is looked up again even if the unit is `CTN`
    // as before. With the earlier statements cleared it falls back to 1, and 3 × 12 becomes 3 × 1.
    asConsequence(field('remark'), () => field('goodsunit').setFormFieldValue(unit))
    expect(values()).toEqual([unit, 3, 1])
  },
)

it.each([
  ['a stored carton', 7, { goodsunit: 'CTN', stdunit: 'PCS', goodsnum: 10, unitrate: 12 }, []],
  ['a rate typed first', -1, { productid: 7, goodsunit: 'PCS' }, ['unitrate', 'goodsunit']],
  ['a unit chosen first', -1, { productid: 7, goodsunit: 'PCS' }, ['goodsunit', 'unitrate']],
] as const)(
  'pieces count one by one, and cartons as before, whoever corrects the unit there and back: %s',
  async (_, id, data, order) => {
    const { row, field, values } = openRow(id, data)
    await row.applyDefaultValues()
    const entered = { goodsunit: 'CTN', unitrate: 12 }
    for (const name of order) field(name).enterValue(entered[name])
    field('goodsnum').enterText('30')
    // Leaving `CTN` stores its 12 among the former rates, and `PCS` as the standard unit gets 1.
    // Going back finds the 12 again: 30, 360, 30.
    for (const pieces of [1, 12, 1]) {
      field('goodsunit').enterValue(pieces === 1 ? 'PCS' : 'CTN')
      await row.runBeforeSaveHooks()
      expect(values()).toEqual(['PCS', 30 * pieces, pieces])
    }
  },
)

it('converts by the rate of the record, and only when quantity or unit change', async () => {
  const stored = { goodsunit: 'CTN', goodsnum: 252, stdunit: 'PCS', stdnum: 3024, unitrate: 12 }
  const { row, field, values } = openRow(7, stored)
  field('remark').enterText('fragile')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['PCS', 3024, 12])
  field('goodsnum').enterText('100')
  expect(values()).toEqual(['PCS', 1200, 12])
  field('goodsnum').enterText('0.7')
  expect(values()).toEqual(['PCS', 8.4, 12])
  // Nobody has said a rate of `PCS` here, so choosing the standard unit sets the rate to 1, which
  // in turn counts the quantity as 0.7.
  field('goodsunit').setFormFieldValue('PCS')
  expect(values()).toEqual(['PCS', 0.7, 1])

  // A save that changes an old record completes it; the others leave it as it is.
  row.applyFormData({ goodsunit: 'PCS', goodsnum: 12, stdunit: '', stdnum: 0, unitrate: 0 })
  // Nothing was changed after these data were applied, so the gaps stay.
  await row.runBeforeSaveHooks()
  expect(values()).toEqual([undefined, 0, 0])
  field('remark').enterText('fragile')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['PCS', 12, 1])
})

it.each([
  ['goods of no product follow', {}, ['M', 3, 1]],
  ['a product keeps its own', { productid: 7, stdunit: 'BOX' }, ['BOX', 3, 1]],
])('the standard unit when the unit is corrected: %s', async (_, data, kept) => {
  const { row, field, values } = openRow(-1, data)
  await row.applyDefaultValues()
  // `BOX` fills the empty standard unit, and `M` leaves it alone at first. Before the save it is
  // corrected to `M` only if there is no product and the rate is 1.
  for (const chosen of ['BOX', 'M']) field('goodsunit').enterValue(chosen)
  field('goodsnum').enterText('3')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(kept)
})

it('leaves goods of no product the standard unit that the user has chosen', async () => {
  const { row, field, values } = openRow(-1)
  await row.applyDefaultValues()
  field('goodsunit').enterValue('SET')
  // A standard unit that the user has changed himself is exempt from the correction before the
  // save.
  field('stdunit').enterValue('PCS')
  field('goodsnum').enterText('3')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['PCS', 3, 1])
})

it('takes the first unit for the standard one if the user says how many of it are in the next', async () => {
  const { row, field, values } = openRow(-1)
  await row.applyDefaultValues()
  for (const chosen of ['PCS', 'CTN']) field('goodsunit').enterValue(chosen)
  // A rate other than 1 gives the first unit a meaning, so the correction before the save leaves
  // `PCS` alone.
  field('unitrate').enterText('12')
  field('goodsnum').enterText('3')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['PCS', 36, 12])
})

it.each(['chosen', 'typed'])('keeps the rate that follows a %s unit', async (way) => {
  const { row, field, values } = openRow(-1)
  await row.applyDefaultValues()
  // A typed unit is taken only at the save, after the rate. By then 12 has been said of `CTN`,
  // which keeps it from being reset to 1 as the rate of a standard unit.
  if (way === 'typed') field('goodsunit').enterText('CTN')
  else field('goodsunit').enterValue('CTN')
  field('unitrate').enterText('12')
  field('goodsnum').enterText('10')
  await row.runBeforeSaveHooks()
  expect(values()).toEqual(['CTN', 120, 12])
})
