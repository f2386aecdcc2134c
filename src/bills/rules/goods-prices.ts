// Whose the price of goods is: what somebody has typed, imported or stored stays, and what a formula has proposed is proposed
// anew. Most of these formulas keep whatever price they find, their own as well.
import { toRaw, watch } from 'vue'
import { roundToPrecision } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { FieldValue } from '@/forms/fields/types'
import type { FormField } from '@/forms/record/form-field'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import type { FormulaEngine } from '@/formulas/engine'
import { isCurrency } from '@/formulas/field-values'
import { showConfirmDialog } from '@/ui/dialogs'
import { showWarningToast } from '@/ui/overlay'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { Bill } from '../model/bill'
import { withBlocksBelow } from '../model/bill-block'
import { unitFieldOf } from '../model/block-kind'
import type { RuleContext } from '../model/field-rule'

const PRICE = 'price'

/** The fields of a bill that name its currency, each with those that hold its rates. */
export const currenciesOf = ({ model }: Bill) =>
  Object.entries(model.module.head?.rules ?? {}).flatMap(([name, { rates }]) =>
    rates ? [{ name, rates: Object.keys(rates) }] : [],
  )

const currencyFieldsOf = (bill: Bill) =>
  currenciesOf(bill).flatMap(({ name, rates }) => [name, ...rates])

/** In which currency a bill counts, and what that is worth. */
export const currencyOf = (bill: Bill) =>
  currencyFieldsOf(bill)
    .map((name) => textOf(bill.head?.data[name]))
    .join(' ')

/** Whether that was changed since the bill was loaded. */
export const hasNewCurrency = (bill: Bill) =>
  currencyFieldsOf(bill).some((name) => bill.head?.findFormField(name)?.assigned)

/** Whether a price can still be proposed, once the bill has its currency. */
export const waitsForCurrency = ({ definition, value }: FormField, bill: Bill) =>
  definition.dataKey === PRICE &&
  value === undefined &&
  currenciesOf(bill).some(({ name }) => !textOf(bill.head?.data[name]))

const pricesIn = ({ blocks }: Bill) =>
  withBlocksBelow(blocks)
    .filter(({ kind }) => kind.goods)
    .flatMap((block) =>
      [...block.table.rows.values()].flatMap((row) => {
        const price = row.findFormField(PRICE)
        return price ? { block, row, price } : []
      }),
    )

/** Prices that formulas have proposed in another currency, or by another rate, would be wrong. */
export async function proposePricesAnew(bill: Bill, engine: FormulaEngine | undefined) {
  const proposed = pricesIn(bill)
    .filter(({ price }) => engine?.isCalculated(price))
    .map(({ block, row }) => ({ block, row, fieldName: PRICE }))
  if (proposed.length) await engine?.fillAnew(proposed)
}

const unitFieldsOf = ({ row, block }: Pick<RuleContext, 'row' | 'block'>) =>
  block ? [unitFieldOf(block.kind), 'unitrate'].map((name) => row.findFormField(name)) : []

/** Whether an agreed price is only told for another unit. */
const followsUnit = ({ cause }: FormField, place: Pick<RuleContext, 'row' | 'block'>) =>
  !!cause && unitFieldsOf(place).includes(cause)

/** What a piece costs is no price for a carton: a proposed price is proposed anew, and an agreed one counts for the new unit. */
export function followUnit({ field }: FieldChange, context: RuleContext) {
  const { row, block, engine, fill } = context
  const price = row.findFormField(PRICE)
  const [unit, rate] = unitFieldsOf(context)
  if (!block || !price || !unit || !rate) return undefined
  // It is being proposed anew, or somebody has taken it out.
  if (price.value === undefined) return undefined
  // Another product brings its own price with its unit.
  const isOfProduct = !!field.cause && field.cause !== unit && field.cause !== rate
  if (isOfProduct || formerGoods.has(row)) return undefined
  if (engine?.isCalculated(price)) {
    return field === rate ? engine.fillAnew([{ block, row, fieldName: PRICE }]) : undefined
  }
  // What was written since is meant for the unit that it stands beside.
  const isAsAgreed = price.value === price.loadedValue || followsUnit(price, context)
  const former = Number(price.loadedValue)
  // Without a product nobody knows in what the rate counts.
  if (!isAsAgreed || !former || !Number(row.data.productid)) return undefined
  // Whoever only corrects how many pieces are in a carton pays the same for it.
  const isOther = unit.value !== unit.loadedValue
  const times = isOther ? (Number(rate.value) || 1) / (Number(rate.loadedValue) || 1) : 1
  const next = roundToPrecision(former * times, price.definition.precision || 4)
  if (next !== price.value) fill({ [PRICE]: next })
  return undefined
}

/** Goods that came with a price of 0 into a bill without a currency: they only have none yet. */
const unpriced = new WeakSet<RecordRowModel>()

const isGivenAway = (price: FormField, row: RecordRowModel, engine: FormulaEngine | undefined) =>
  price.value === 0 &&
  !engine?.isCalculated(price) &&
  (price.isChangedByUser || ((row.isCopy || !unpriced.has(toRaw(row))) && isAgreed(price, row)))

/** Formulas propose a price wherever they find none, but what is given away stays so, whatever happens to the currency. */
export function keepFreeGoods(bill: Bill, engine: FormulaEngine) {
  const hasCurrency = () => currenciesOf(bill).some(({ name }) => !!bill.head?.data[name])
  for (const { table } of withBlocksBelow(bill.blocks).filter(({ kind }) => kind.goods)) {
    table.onRowCreated((row) => void (hasCurrency() || unpriced.add(toRaw(row))))
  }
  engine.keepInRows(() =>
    pricesIn(bill)
      .filter(({ price, row }) => isGivenAway(price, row, engine))
      .map(({ price }) => price),
  )
}

/** What somebody has written besides the goods, such as a discount that is no percentage, counts in the bill's currency. */
const hasOwnAmounts = ({ blocks }: Bill) =>
  blocks
    .filter(({ kind }) => kind.type === 'cost')
    .flatMap(({ table }) => [...table.rows.values()])
    .flatMap(({ fields }) => fields)
    .some(
      ({ definition, fieldType, isChangedByUser, value }) =>
        isChangedByUser &&
        fieldType === 'ftFloat' &&
        definition.dataType !== 'dtPercentage' &&
        !!Number(value),
    )

const currenciesIn = ({ head }: Bill) =>
  head?.fields.filter(({ definition }) => isCurrency(definition)) ?? []

/** Agreed prices and amounts keep their numbers in another currency, which can come along with another customer. */
export function tellKeptPrices(bill: Bill, engine: FormulaEngine | undefined) {
  for (const currency of currenciesIn(bill)) {
    watch(
      () => currency.value,
      (_, former) => {
        const isAgreed = ({ price }: { price: FormField }) =>
          price.is_visible && !!Number(price.value) && !engine?.isCalculated(price)
        const isKept = pricesIn(bill).some(isAgreed) || hasOwnAmounts(bill)
        if (!currency.text || !former || !isKept) return
        showWarningToast(translateKey('common.prices_stay', currency.text))
      },
      // The goods that an import brings with a currency are still to come then.
      { flush: 'sync' },
    )
  }
}

/**
 * Tells the user if his prices and amounts would count in another currency than he has seen, which a colleague has chosen
 * meanwhile. Answers whether they would.
 */
export function tellOtherCurrency(
  { bill, engine }: { bill: Bill; engine: FormulaEngine | undefined },
  newer: Bill,
) {
  const isOwn = ({ row, price }: { row: RecordRowModel; price: FormField }) =>
    (row.isNew || price.assigned) && !!Number(price.value) && !engine?.isCalculated(price)
  if (!pricesIn(bill).some(isOwn) && !hasOwnAmounts(bill)) return false
  for (const { text, field_name } of currenciesIn(bill)) {
    const other = newer.head?.findFormField(field_name)?.text
    if (!text || !other || other === text) continue
    showWarningToast(translateKey('common.prices_stay', other))
    return true
  }
  return false
}

/** Goods and what they cost, until the data of the product have come that is chosen in their place. */
const formerGoods = new WeakMap<RecordRowModel, JsonMap>()

/** Whoever discards what he has done to a row has not taken out its number either. */
export function rememberFormerGoods(row: RecordRowModel) {
  row.memories.add(() => {
    const goods = formerGoods.get(row)
    return () => void (goods ? formerGoods.set(row, goods) : formerGoods.delete(row))
  })
}

/** Who takes out the number of goods may be about to choose others. */
export function rememberGoods(row: RecordRowModel) {
  const { productid, price, stdunit } = row.data
  const known = formerGoods.get(row)
  // Somebody may have written the price of the next goods since.
  const goods = known && known.price === price ? { ...known } : { productid, price, stdunit }
  formerGoods.set(row, goods)
  return goods
}

/**
 * Settles what goods cost for which a product is chosen; without an id nobody knows whether it is another one. `bring`: gets
 * its data, or those of another size of the same goods as before.
 */
export async function settlePrice(
  { row, block, engine }: RuleContext,
  productId: unknown,
  bring: (sameGoods: JsonMap | undefined) => Promise<unknown>,
) {
  const price = row.findFormField(PRICE)
  const goods = rememberGoods(row)
  const hadProduct = Number(goods.productid) > 0
  const isOfAnother = hadProduct && textOf(goods.productid) !== textOf(productId)
  const sameGoods = hadProduct && !isOfAnother ? goods : undefined
  if (!price || !block || productId === undefined) {
    await bring(sameGoods)
    formerGoods.delete(row)
    return undefined
  }
  const isFree = isOfAnother || !!engine?.isCalculated(price)
  // There may just be none yet where it is 0, above all without a product.
  const isFreeOfCharge = (hadProduct || price.isChangedByUser) && isGivenAway(price, row, engine)
  const isConverted = followsUnit(price, { row, block })
  const isOwn = price.value === 0 ? isFreeOfCharge : isConverted || isAgreed(price, row)
  const agreed = !isFree && isOwn ? price.value : undefined
  let isWritten = false
  const stop = row.onFieldChange(({ field }) => void (isWritten ||= field === price))
  await bring(sameGoods).finally(stop)
  if (formerGoods.get(row) === goods) formerGoods.delete(row)
  // The next choice sees to it. Without one these are still goods of this product.
  else if (Number(row.data.productid)) return undefined
  const place = { block, row, fieldName: PRICE }
  // As long as there is a price, such a formula doesn't tell what this size costs.
  const isHeldBack = hadProduct && !!agreed && price.is_visible && engine?.keepsWhatItFinds(place)
  if (!isWritten && (isFree || isHeldBack)) {
    if (engine?.hasFormula(place)) await engine.fillAnew([place])
    // Nothing tells what it costs: it begins like a new row.
    else price.setFormFieldValue(price.definition.default_value || undefined)
  }
  if (agreed === undefined) return false
  const isComparable = isInStandardUnit(row) || !!engine?.isCalculated(price)
  return offerAgreedPrice(price, { agreed, isComparable }, engine)
}

/** Where there is no standard unit, nobody can tell. */
const isInStandardUnit = ({ data: { goodsunit, stdunit } }: RecordRowModel) =>
  !stdunit || goodsunit === stdunit

/** Whether a price is more than that of the product which was chosen before. */
function isAgreed({ assigned, cause }: FormField, { isNew, isCopy, data }: RecordRowModel) {
  if (assigned) return !cause
  const isFromProduct = ['', textOf(data.specguid)].includes(textOf(data.sourceguid))
  return !isNew || isCopy || !isFromProduct
}

/** Another size of the same product has brought its own price. What is given away stays so. */
async function offerAgreedPrice(
  price: FormField,
  { agreed, isComparable }: { agreed: FieldValue; isComparable: boolean },
  engine: FormulaEngine | undefined,
) {
  const { cause, value, text } = price
  const isTyped = value !== undefined && !cause && !engine?.isCalculated(price)
  if (isTyped) return
  const question = translateKey('common.keep_price', textOf(agreed), text)
  // What a piece costs says nothing of a carton. Whoever closes the question has given up nothing.
  const isKept =
    value === agreed ||
    !value ||
    !agreed ||
    !isComparable ||
    (await askMeanwhile(() => showConfirmDialog(question))) !== 'no'
  // Whoever has discarded the row has the former one back.
  if (isKept && price.value === value) price.setFormFieldValue(agreed)
}
